/** A failure of a site update or of the package for it. The page has a text for most codes. */
export class UpdError extends Error {
  constructor(
    readonly code: string,
    readonly detail?: string,
  ) {
    super(code);
  }
}
