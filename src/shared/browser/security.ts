/** A name and a password that a page waits for. */
export type SignInRequest = {
  id: string
  targetId: string
  /** A proxy on the way asks, not the site. */
  proxy: boolean
  /** What the one who asks calls the part that it closes. */
  realm: string
  /** Who asks. */
  site: string
  /** Nobody on the way can read the answer. */
  trustworthy: boolean
}
