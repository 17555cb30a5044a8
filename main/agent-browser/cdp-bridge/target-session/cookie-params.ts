import { siteOf } from '../../../files/sites/site-hosts.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

type Cookie = { domain?: unknown; url?: unknown }

/** Whose cookies a command names. Without a name, it means those of the page. */
const COOKIES_OF: Record<string, (params: CdpParams) => unknown> = {
  'Network.deleteCookies': (cookie) => [cookie],
  'Network.getCookies': ({ urls }) => (Array.isArray(urls) ? urls.map((url: unknown) => ({ url })) : []),
  'Network.setCookie': (cookie) => [cookie],
  'Network.setCookies': ({ cookies }) => cookies,
}

/** The browser would read and change the cookies of all sites: with them, an agent would have every sign-in of the person. */
export function checkCookieParams(method: string, params: CdpParams, page: string | undefined): void {
  if (!Object.hasOwn(COOKIES_OF, method)) return
  const named = COOKIES_OF[method](params)
  const shown = URL.parse(page ?? '')?.hostname
  for (const { domain, url } of Array.isArray(named) ? (named as Cookie[]) : []) {
    const hosts = [typeof domain === 'string' ? domain.replace(/^\./, '') : undefined, URL.parse(String(url))?.hostname]
    for (const host of hosts)
      if (host && (!shown || siteOf(host.toLowerCase()) !== siteOf(shown)))
        throw new CdpRefusal(`The cookies of ${host} are open to you while the tab shows that site. Open it first.`)
  }
}
