// Carries values between the main process and a page as text, with the rules of the structured clone that Electron
// uses: dates, bytes, maps, sets and errors arrive as what they were, functions and promises are refused.
// Both sides use the same code; the page gets it as source text, so the function may use nothing from outside itself.

export type Wire = {
  /** With `parts`, large byte arrays go there and not into the text. */
  encode(value: unknown, parts?: Uint8Array[]): string;
  decode(text: string | undefined, parts?: ArrayBuffer[]): unknown;
};

export function wire(): Wire {
  const MARK = '\u0001type';
  const LARGE = 100_000;
  type Special = { [MARK]: string; v?: unknown };
  const special = (type: string, v?: unknown): Special => ({ [MARK]: type, v });
  const refuse = () => {
    throw new Error('An object could not be cloned.');
  };
  const base64 = (bytes: Uint8Array) => {
    let text = '';
    for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
    return btoa(text);
  };
  const bytes = (text: string) => Uint8Array.from(atob(text), (c) => c.charCodeAt(0));
  let apart: Uint8Array[] | undefined;

  // JSON.stringify asks each object for its `toJSON`. Lending one to the special kinds for the length of the call keeps
  // the fast native walk for the large plain records.
  const lent: [object, (this: never) => unknown][] = [
    [
      Date.prototype,
      function (this: Date) {
        return special('date', this.getTime());
      },
    ],
    [
      Map.prototype,
      function (this: Map<unknown, unknown>) {
        return special('map', [...this]);
      },
    ],
    [
      Set.prototype,
      function (this: Set<unknown>) {
        return special('set', [...this]);
      },
    ],
    [
      Error.prototype,
      function (this: Error) {
        return special('error', [this.name, this.message, this.stack]);
      },
    ],
    [
      ArrayBuffer.prototype,
      function (this: ArrayBuffer) {
        return special('buffer', base64(new Uint8Array(this)));
      },
    ],
    [
      Object.getPrototypeOf(Uint8Array.prototype),
      function (this: Uint8Array) {
        if (apart && this.byteLength >= LARGE) return special('part', apart.push(this) - 1);
        return special('bytes', base64(new Uint8Array(this.buffer, this.byteOffset, this.byteLength)));
      },
    ],
    [
      BigInt.prototype,
      function (this: bigint) {
        return special('bigint', String(this));
      },
    ],
    [Function.prototype, refuse],
    [Promise.prototype, refuse],
  ];

  function encode(value: unknown, parts?: Uint8Array[]): string {
    if (value === undefined) return '';
    // An argument that was left out must not arrive as null.
    if (Array.isArray(value) && value.includes(undefined)) {
      value = value.map((item) => (item === undefined ? special('undefined') : item));
    }
    const own = lent.map(([prototype]) => Object.getOwnPropertyDescriptor(prototype, 'toJSON'));
    const buffer = (globalThis as { Buffer?: { prototype: object } }).Buffer?.prototype;
    const ofBuffer = buffer && Object.getOwnPropertyDescriptor(buffer, 'toJSON');
    if (buffer) Reflect.deleteProperty(buffer, 'toJSON');
    for (const [prototype, toJSON] of lent) {
      Object.defineProperty(prototype, 'toJSON', { value: toJSON, configurable: true, writable: true });
    }
    apart = parts;
    try {
      return JSON.stringify(value);
    } finally {
      lent.forEach(([prototype], i) => {
        const before = own[i];
        if (before) Object.defineProperty(prototype, 'toJSON', before);
        else Reflect.deleteProperty(prototype, 'toJSON');
      });
      if (buffer && ofBuffer) Object.defineProperty(buffer, 'toJSON', ofBuffer);
    }
  }

  function decode(text: string | undefined, parts: ArrayBuffer[] = []): unknown {
    if (!text) return undefined;
    if (!text.includes('"\\u0001type"')) return JSON.parse(text);
    return JSON.parse(text, (_key, value) => revive(value, parts));
  }

  function revive(value: unknown, parts: ArrayBuffer[]): unknown {
    const type = value && typeof value === 'object' ? (value as Special)[MARK] : undefined;
    if (!type) return value;
    const v = (value as Special).v;
    if (type === 'undefined') return undefined;
    if (type === 'date') return new Date(v as number);
    if (type === 'map') return new Map(v as [unknown, unknown][]);
    if (type === 'set') return new Set(v as unknown[]);
    if (type === 'buffer') return bytes(v as string).buffer;
    if (type === 'bytes') return bytes(v as string);
    if (type === 'part') return new Uint8Array(parts[v as number]!);
    if (type === 'bigint') return BigInt(v as string);
    const [name, message, stack] = v as [string, string, string];
    return Object.assign(new Error(message), { name, stack });
  }

  return { encode, decode };
}
