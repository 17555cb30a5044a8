/** An address that stands at a kind's path. */
export type AddressAt = { parameters: Readonly<Record<string, string>>; pathname: string; search: URLSearchParams }

/** All that windows and the main process must agree on about one kind of screen. What a window draws for it is in `src/client/routes/screens`. */
export type ScreenKind<Shown extends { kind: string }> = {
  /** The address at which it stands. A segment that begins with a dollar sign is a parameter. */
  path: string
  /** The addresses below it are its own too. */
  under?: boolean
  /** What an address shows. */
  read: (at: AddressAt) => Shown
  /**
   * The one thing an address shows, or nothing where more than one tab may show the like: a window brings
   * the tab that shows it up instead of opening a second.
   */
  identityOf?: (at: AddressAt, homeDir?: string) => string | undefined
  /** The search keys that this is made of; all others only say how it is shown. */
  identifying?: readonly string[]
  /** A group tab may stand at it, beside a chat, and not strip tabs alone. */
  besideChats?: boolean
}

/** Keeps the type of what a kind reads. */
export const screenKind = <const Path extends string, Shown extends { kind: string }>(kind: ScreenKind<Shown> & { path: Path }) => kind

/** A kind of which there is one screen, wherever its address is written. */
export const singleScreen = <const Kind extends string, const Path extends string>(kind: Kind, path: Path, identity?: string) =>
  screenKind({ path, read: () => ({ kind }), ...(identity !== undefined && { identityOf: () => identity }) })
