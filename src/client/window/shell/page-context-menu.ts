import { useEffect, useEffectEvent } from 'react'
import { contextMenuRows, type ContextMenuAction, type ContextMenuParameters } from '../../../shared/context-menu.ts'
import type { ShownMenu } from '../../../shared/menus.ts'
import { useDeveloperMode } from '../../common/base/use-developer-mode.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import type { WindowContextValue } from '../../common/tabs/context.ts'

const FIELD = 'input:not([type=button],[type=checkbox],[type=radio],[type=submit],[type=range]),textarea'

/** The window's own context menu, for all places without a menu of their own. Without `openPage`, the window has no tabs for links. */
export function usePageContextMenu(
  show: (menu: ShownMenu) => Promise<string | null>,
  { openPage }: Partial<Pick<WindowContextValue, 'openPage'>> = {},
): void {
  const isDeveloperMode = useDeveloperMode()
  const open = useEffectEvent(async (event: MouseEvent) => {
    if (event.defaultPrevented) return
    // Never show the browser's menu, because some of its commands would break the window.
    event.preventDefault()
    // A viewer that hands a right click on names what was clicked in this way.
    const under = parametersOf(event.relatedTarget ?? event.target)
    const spelling = under.isEditable ? await spellingUnder() : undefined
    const rows = contextMenuRows(under, { opensLinks: openPage !== undefined, isDeveloperMode, spelling: spelling?.groups })
    if (!rows.length) return
    const picked = await show({ rows })
    await spelling?.acts.get(picked ?? '')?.()
    switch (picked as ContextMenuAction | null) {
      case 'openLink':
        return openPage?.(under.linkURL)
      case 'openLinkInNewTab':
        return openPage?.(under.linkURL, { newTab: true })
      case 'copyLink':
        return navigator.clipboard.writeText(under.linkURL)
      case 'saveMedia':
        return (await import('./save-media.ts')).saveMedia(under.srcURL)
      case 'copyImage':
        return (await import('../../common/pictures/copy-image.ts')).copyImage(under.srcURL)
      case 'inspect':
        return rpcClient.appCommands.openDeveloperTools.call()
      case null:
    }
  })
  useEffect(() => {
    const raise = (event: MouseEvent) => void open(event)
    addEventListener('contextmenu', raise)
    addEventListener('input', noteWriting)
    return () => {
      removeEventListener('contextmenu', raise)
      removeEventListener('input', noteWriting)
    }
  }, [])
}

/** If this fails, the menu opens without spelling suggestions. */
const spellingUnder = () => import('./spelling-at-caret.ts').then(({ spellingAtCaret }) => spellingAtCaret()).catch(() => undefined)

/** While the person is typing, this is reported at most this often. */
const NOTED_FOR_MS = 3000
let notedAt = -Infinity
/** Loads the dictionaries as soon as the person types, so that they are ready when a correction is needed. */
function noteWriting({ target, timeStamp }: Event) {
  if (timeStamp - notedAt < NOTED_FOR_MS || !(target instanceof HTMLElement && target.spellcheck)) return
  notedAt = timeStamp
  rpcClient.spelling.prepare.call().catch(() => {}) // If this fails, the menu has no corrections.
}

function parametersOf(target: EventTarget | null): ContextMenuParameters {
  const element = target instanceof Element ? target : undefined
  const media = element?.closest('img,video,audio')
  const field = element?.closest<HTMLInputElement>(FIELD)
  const selection = getSelection()
  // Beside a picture, words that are selected elsewhere aren't meant.
  const isMeant = !media || selection?.containsNode(media, true)
  const written = field ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : isMeant && selection?.toString()
  // An address within the window itself isn't a link to copy or open.
  const linkURL = element?.closest<HTMLAnchorElement>('a[href]')?.href ?? ''
  return {
    linkURL: URL.parse(linkURL)?.origin === location.origin ? '' : linkURL,
    mediaType: media ? ({ IMG: 'image', VIDEO: 'video' }[media.tagName] ?? 'audio') : 'none',
    srcURL: media ? (media as HTMLImageElement | HTMLMediaElement).currentSrc : '',
    isEditable: field
      ? !field.readOnly && !field.disabled
      : (element?.closest<HTMLElement>('[contenteditable]')?.isContentEditable ?? false),
    selectionText: written || '',
    canCopy: element?.dispatchEvent(new Event('beforecopy', { bubbles: true, cancelable: true })) === false,
  }
}
