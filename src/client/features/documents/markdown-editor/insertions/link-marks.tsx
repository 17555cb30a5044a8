import type { Node } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey } from '@milkdown/kit/prose/state'
import { Decoration, type DecorationSet } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { createRoot, type Root } from 'react-dom/client'
import { type AppLink, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { followLineMarks, lineMarks } from '../../../../kit/tools/line-marks.ts'
import { AppLinkIcon } from '../../../../common/links/app-link-icon.tsx'
import { linkRanges } from './document-links.ts'
import { getSiteIconUrl } from '../../../../../shared/app-files.ts'
import { isIconlessThisSession, markIconlessThisSession } from '../../../../common/links/iconless-sites.ts'
import { tesselwickMark } from '../../../../kit/ui/tesselwick-mark.ts'

const key = new PluginKey<DecorationSet>('document-links')

/** Shows an icon before each link: that of its site, or of its kind of place in the app. */
export const linkMarks = $prose(
  () =>
    new Plugin<DecorationSet>({
      key,
      state: {
        init: (_, { doc }) => lineMarks(doc, marksOf),
        apply: (transaction, marks) => followLineMarks(marks, transaction, marksOf),
      },
      props: { decorations: (state) => key.getState(state) },
    }),
)

const marksOf = (block: Node, start: number): Decoration[] =>
  linkRanges(block).flatMap(({ from, href }) => {
    const place = start + from
    const link = tesselwickLinkOf(href)
    if (link) return [Decoration.widget(place, () => drawnChipIcon(link), { ...inFront, key: `app-${href}`, destroy: endIcon })]
    if (!/^https?:\/\//i.test(href)) return []
    const iconUrl = siteIconUrlOf(href)
    return [Decoration.widget(place, () => siteIcon(href, iconUrl), { ...inFront, key: iconUrl })]
  })

const inFront = { side: -1, ignoreSelection: true }

const roots = new WeakMap<globalThis.Node, Root>()

function drawnChipIcon(link: AppLink): HTMLElement {
  const icon = appChipIcon(link)
  if (link.kind === 'task') return icon
  const root = createRoot(icon)
  root.render(<AppLinkIcon link={link} />)
  roots.set(icon, root)
  return icon
}

/** Deferred, because the editor may remove an icon while React is rendering. */
const endIcon = (icon: globalThis.Node) => void setTimeout(() => roots.get(icon)?.unmount())

const hostOf = (href: string) => URL.parse(href)?.hostname || href

/** The address of a site's icon in the app's own store, so no site learns that it was mentioned. */
const siteIconUrlOf = (href: string): string =>
  getSiteIconUrl(hostOf(href), document.documentElement.classList.contains('dark') ? 'dark' : 'light')

/** The icon before a web link. It takes no space until it has loaded, or if the site has none. */
function siteIcon(href: string, iconUrl: string): HTMLImageElement {
  const image = document.createElement('img')
  image.className = 'md-site-icon'
  image.alt = ''
  image.draggable = false
  image.hidden = true
  if (isIconlessThisSession(hostOf(href))) return image
  image.addEventListener('load', () => (image.hidden = false))
  image.addEventListener('error', () => markIconlessThisSession(hostOf(href)))
  image.src = iconUrl
  return image
}

/** The container of the icon before a link into the app. For a task, the icon is the app's own logo. */
function appChipIcon({ kind }: Pick<AppLink, 'kind'>): HTMLElement {
  const icon = document.createElement('span')
  icon.className = 'md-app-chip-icon'
  icon.contentEditable = 'false'
  if (kind !== 'task') return icon
  icon.classList.add('is-task')
  icon.append(tesselwickMark(12))
  return icon
}
