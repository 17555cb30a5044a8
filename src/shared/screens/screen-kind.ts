/** An address that matches the path of a kind. */
export type AddressAt = { parameters: Readonly<Record<string, string>>; pathname: string; search: URLSearchParams }

/** What windows and the main process must agree on for a kind of screen. `src/client/common/screen-names` has what a window renders for it. */
export type ScreenKind<Shown extends { kind: string }> = {
  /** The path of its address. A segment that begins with a dollar sign is a parameter. */
  path: string
  /** Longer addresses that begin with `path` belong to it, too. */
  under?: boolean
  /** Returns what an address shows. */
  read: (at: AddressAt) => Shown
  /**
   * Identifies what an address shows, or returns undefined if several tabs may show it. A window then switches to the tab that already
   * shows it, instead of opening a second one.
   */
  identityOf?: (at: AddressAt, homeDir?: string) => string | undefined
  /** The search parameters that are part of the identity. All others only say how it is shown. */
  identifying?: readonly string[]
  /** Group tabs next to a chat can show this screen, not only strip tabs. */
  besideChats?: boolean
}

/** Defines a kind of screen, and keeps the exact type of what it reads. */
export const screenKind = <const Path extends string, Shown extends { kind: string }>(kind: ScreenKind<Shown> & { path: Path }) => kind

/** Defines a kind of which there is only one screen. */
export const singleScreen = <const Kind extends string, const Path extends string>(kind: Kind, path: Path, identity?: string) =>
  screenKind({ path, read: () => ({ kind }), ...(identity !== undefined && { identityOf: () => identity }) })
