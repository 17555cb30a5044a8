import type { EditorProps } from '@milkdown/kit/prose/view'
import { commandKeyHeld } from '../../../../../shared/os-conventions.ts'
import { openTargetOfHref } from '../../../../common/links/targets/open-target.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { findFragmentTarget, flashJumpTarget } from '../../../../kit/tools/hash-links.ts'
import type { EditorHost } from '../editor-part.ts'
import { placesOfHref, siteOrMail } from './document-links.ts'

/** Opens what an address in the document refers to. If it may mean several paths, opens the first that exists. */
export async function openLink(href: string, inNewTab: boolean, host: EditorHost): Promise<void> {
  if (href.startsWith('#')) {
    const target = findFragmentTarget(host.root, href)
    if (!target) return
    target.scrollIntoView({ block: 'start', behavior: 'instant' })
    return flashJumpTarget(target)
  }
  const places = placesOfHref(href, host.folder)
  if (places.length > 1) {
    const missing = await rpcClient.files.missing.call({ paths: places }).then(
      (answer) => new Set(answer.missing),
      // If the paths can't be checked, open the likeliest one, which shows the error itself.
      () => new Set<string>(),
    )
    return host.openLink({ kind: 'path', path: places.find((place) => !missing.has(place)) ?? places[0] }, inNewTab)
  }
  const target = openTargetOfHref(href, host.folder)
  if (target) host.openLink(target, inNewTab)
}

/** The address that somebody's words stand for. As in the address field, a host is a site, but a file that exists is that file. */
export async function hrefOfWords(words: string, folder: string): Promise<string> {
  const outside = siteOrMail(words)
  if (outside === undefined) return words
  const paths = placesOfHref(words, folder)
  const { missing } = await rpcClient.files.missing.call({ paths }).catch(() => ({ missing: paths }))
  return missing.length < paths.length ? words : outside
}

/** The address of the link under the pointer, whether it is in the text or in rendered HTML. */
const hrefAt = ({ target }: Event): string | undefined =>
  target instanceof Element ? addressOf(target.closest('a[href], [data-href]')) : undefined

const addressOf = (link: Element | null) => link?.getAttribute('data-href') ?? link?.getAttribute('href') ?? undefined

/** A click places the caret, as anywhere in the text. With the command key it opens the link, and a middle click opens it in a new tab. */
export const linkEvents = (host: EditorHost): EditorProps => ({
  handleClick(_view, _position, event) {
    const href = hrefAt(event)
    if (href === undefined || !commandKeyHeld(event)) return false
    void openLink(href, event.shiftKey, host)
    return true
  },
  handleDOMEvents: {
    click(_view, event) {
      // Otherwise the browser would navigate the window there.
      if (hrefAt(event) !== undefined) event.preventDefault()
      return false
    },
    auxclick(_view, event) {
      const href = hrefAt(event)
      if (href === undefined || event.button !== 1) return false
      event.preventDefault()
      void openLink(href, true, host)
      return true
    },
  },
})
