import type { ListedApp } from '../../../../shared/apps/listed-app.ts'

/** A web app's sign-in, which stays in the built-in browser when the app is disconnected or removed. */
export type SignInLeft = {
  /** Tells the person that it is there. */
  told: string
  /** Everything else that signing out ends, as the end of a sentence. */
  ends: string
  site: string
  addresses: string[]
  /** The ids of the other apps that are signed in with it. */
  others: string[]
}

const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })

/** Returns undefined if the browser holds no sign-in for the app. `cookieSites` are the sites that have cookies there. */
export function signInLeft(app: ListedApp, apps: readonly ListedApp[], cookieSites: readonly string[]): SignInLeft | undefined {
  if (app.type !== 'web') return undefined
  const { endpoint, signIn, signInSites, slug, status } = app
  const held = signInSites.filter((site) => cookieSites.includes(site))
  const [site] = signInSites
  if (site === undefined || held[0] !== site) return undefined
  const others = apps.filter(
    (other) =>
      other.slug !== slug && other.type === 'web' && other.status === 'connected' && other.signInSites.some((each) => held.includes(each)),
  )
  // Cookies alone may also come from a visit without a sign-in.
  const standing = status === 'connected' ? 'You’re still' : 'You may still be'
  return {
    told: `${standing} signed in to ${site} in Tesselwick’s browser, and agents can work there.`,
    ends: LIST.format([...others.map(({ name }) => name), `everything else on ${LIST.format(held)}`]),
    site,
    addresses: [endpoint, signIn],
    others: others.map((other) => other.slug),
  }
}
