import type { VirtualElement } from '@floating-ui/react-dom'
import type { EditorView } from '@milkdown/kit/prose/view'
import { useContext, useEffect, useMemo } from 'react'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { LinkDestination } from '../../../../common/links/link-destination.tsx'
import { OpenGesturesContext, type OpenEvent } from '../../../../kit/tools/open-gestures.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { CaretPanel, anchorAtPosition } from '../../../../kit/ui/caret-panel.tsx'
import type { PromptLink } from './links.ts'

/** Opens an address, in a tab of its own if the second argument is true. */
export type OpenLink = (address: string, inOwnTab: boolean) => void

/** A link's bar is anchored at the start of the link's first line. */
const LinkBarAnchor = (link: PromptLink, view: EditorView): VirtualElement => anchorAtPosition(view, link.from)

/** Renders nothing. Passes the editor the function with which the surrounding surface opens pages. */
export function LinkOpener({ onOpener }: { onOpener: (open: OpenLink | undefined) => void }) {
  const gesturesFor = useContext(OpenGesturesContext)
  useEffect(() => {
    onOpener((address, inOwnTab) => {
      const event: OpenEvent = {
        altKey: false,
        shiftKey: false,
        ctrlKey: inOwnTab && !isMacOS(),
        metaKey: inOwnTab && isMacOS(),
        preventDefault() {},
      }
      gesturesFor({ kind: 'page', url: address }).onClick(event)
    })
    return () => onOpener(undefined)
  }, [gesturesFor, onOpener])
  return null
}

export const OPEN_LINK_KEY = 'Mod-Shift-Enter'

/** Shows where the link at the caret leads, and opens it. */
export function LinkBar({ link, onOpen, view }: { link: PromptLink; onOpen: () => void; view: EditorView }) {
  const anchor = useMemo(() => LinkBarAnchor(link, view), [link, view])
  return (
    <CaretPanel anchor={anchor} className="flex items-center gap-2 py-1 pr-1 pl-2.5 text-xs" side="top">
      <div className="line-clamp-1 max-w-80">
        <LinkDestination url={link.href} />
      </div>
      <Button onClick={onOpen} size="xs" title={formatAcceleratorText('CmdOrCtrl+Shift+Enter')} variant="ghost">
        Open
      </Button>
    </CaretPanel>
  )
}
