/** A page waits for a name and a password. */
export type SignInRequest = {
  id: string
  targetId: string
  /** The request comes from a proxy on the way, and not from the site. */
  proxy: boolean
  /** The name of the protected area, as the server or proxy gives it. */
  realm: string
  /** The site that asks. */
  site: string
  /** Nobody on the way can read the name and password. */
  trustworthy: boolean
}
