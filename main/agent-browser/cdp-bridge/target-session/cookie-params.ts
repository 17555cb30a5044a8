import { siteOf } from '../../../files/sites/site-hosts.ts'
import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

type Cookie = { domain?: unknown; url?: unknown }

/** The addresses or domains whose cookies a command names. A command that names none means the page's own. */
const COOKIES_OF: Record<string, (params: CdpParams) => unknown> = {
  'Network.deleteCookies': (cookie) => [cookie],
  'Network.getCookies': ({ urls }) => (Array.isArray(urls) ? urls.map((url: unknown) => ({ url })) : []),
  'Network.setCookie': (cookie) => [cookie],
  'Network.setCookies': ({ cookies }) => cookies,
}

/**
 * Allows only commands for the page's own cookies. The browser would read and change those of all sites, which would give an agent all of
 * the person's sign-ins.
 */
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
