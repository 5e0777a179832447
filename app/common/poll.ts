// The service's least intervals between two requests, as the catalog names them.

/** Minutes between two looks for a catalog, minutes between two sends, plays in one batch. */
type Poll = { snap: number | null; send: number | null; batch: number | null };

export function pollOf(snapshot: { poll?: unknown } | null): Poll {
  const poll = Object(snapshot?.poll) as Record<string, unknown>;
  const within = (value: unknown, least: number, most: number) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most ? (value as number) : null;
  return {
    snap: within(poll['snap'], 10, 1440),
    send: within(poll['send'], 10, 1440),
    batch: within(poll['batch'], 30, 500),
  };
}
