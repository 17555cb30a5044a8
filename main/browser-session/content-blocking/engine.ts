import { FiltersEngine, Request, type RequestType } from '@ghostery/adblocker'
import type { GuestRequest, RequestKind, RequestVerdict } from '@tesselwick/desktop/types/partitions.ts'
import { parse } from 'tldts'
import type { Features } from './hide-in-frame.ts'
import { nameOfScriptlet, type ScriptletCall } from './scriptlet-names.ts'

const TYPES: Record<RequestKind, RequestType> = {
  mainFrame: 'main_frame',
  subFrame: 'sub_frame',
  stylesheet: 'stylesheet',
  script: 'script',
  image: 'image',
  font: 'font',
  media: 'media',
  xhr: 'xmlhttprequest',
  ping: 'ping',
  cspReport: 'csp_report',
  other: 'other',
}
type Asked = Pick<GuestRequest, 'address' | 'document' | 'kind'>
const requestOf = ({ address, document = '', kind }: Asked) =>
  Request.fromRawDetails({ url: address, sourceUrl: document, type: TYPES[kind] })

/** What to hide in a frame, and which of the app's own scriptlets to run there. */
type Cosmetics = { styles: string; scriptlets: ScriptletCall[] }
export type BlockingEngine = {
  verdictOn(request: Asked): RequestVerdict
  /** A content security policy to add to the page's own. */
  policyFor(request: Asked): string | undefined
  /** Without features, returns what applies to the page in general; with them, what applies to these features. */
  cosmeticsFor(address: string, features?: Features): Cosmetics | undefined
}

/** Slow for whole lists, so run it in a thread of its own. */
export function buildEngine(lists: string): Uint8Array {
  const engine = FiltersEngine.parse(lists)
  engine.updateResources(JSON.stringify({ redirects: REDIRECTS, scriptlets: [] }), String(REDIRECTS.length))
  return engine.serialize()
}

/** Throws if another version of the engine wrote the data. */
export function openEngine(built: Uint8Array): BlockingEngine {
  const engine = FiltersEngine.deserialize(built)
  return {
    verdictOn(request) {
      const { match, redirect } = engine.match(requestOf(request))
      return redirect ? { redirect: redirect.dataUrl } : match ? 'block' : 'pass'
    },
    policyFor: (request) => engine.getCSPDirectives(requestOf(request)),
    cosmeticsFor(address, features) {
      const { domain, hostname } = parse(address)
      if (!hostname || !engine.config.loadCosmeticFilters) return undefined
      const isFirst = features === undefined
      const { allowGenericHides, matches } = engine.matchCosmeticFilters({
        url: address,
        hostname,
        domain: domain ?? '',
        ...features,
        getExtendedRules: false,
        getInjectionRules: isFirst,
        getRulesFromDOM: !isFirst,
        getRulesFromHostname: isFirst,
      })
      const filters = matches.flatMap(({ exception, filter }) => (filter && !exception ? filter : []))
      const { styles } = engine.injectCosmeticFilters(
        filters.filter((filter) => !filter.isScriptInject()),
        { url: address, allowGenericHides, getBaseRules: isFirst, injectExtended: false, injectScriptlets: false },
      )
      const scriptlets = filters.flatMap((filter) => {
        const { name = '', args = [] } = (filter.isScriptInject() && filter.parseScript()) || {}
        const known = nameOfScriptlet(name)
        return known ? { name: known, args } : []
      })
      return { styles, scriptlets }
    },
  }
}

// Replacements for blocked requests that a page can't do without. For names not listed here, the engine uses the smallest valid file of the
// type.

const of = (name: string, contentType: string, body: string, ...aliases: string[]) => ({ name, aliases, contentType, body })
const GIF = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

const REDIRECTS = [
  of('noop.js', 'application/javascript', '(() => {})()', 'noopjs', 'blank-js'),
  of('noop.css', 'text/css', ' ', 'noopcss', 'blank-css'),
  of('noop.txt', 'text/plain', ' ', 'nooptext', 'blank-text', 'empty'),
  of('noop.json', 'application/json', '{}', 'noopjson'),
  of('noop.html', 'text/html', '<!doctype html>', 'noopframe', 'blank-html'),
  of('noop-vast2.xml', 'text/xml', '<VAST version="2.0"></VAST>', 'noopvast-2.0'),
  of('noop-vast3.xml', 'text/xml', '<VAST version="3.0"></VAST>', 'noopvast-3.0'),
  of('noop-vast4.xml', 'text/xml', '<VAST version="4.0"></VAST>', 'noopvast-4.0'),
  of('1x1.gif', 'image/gif;base64', GIF, '1x1-transparent.gif', '1x1-transparent-gif'),
]
