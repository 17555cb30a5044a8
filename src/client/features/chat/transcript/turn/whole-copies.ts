import { useQueryClient } from '@tanstack/react-query'
import { useContext, useEffect, useEffectEvent, useRef } from 'react'
import { chatListOptions } from '../../../../common/chats/chat-list-options.ts'
import { HostPathsContext, useLiveChat } from '../../../../common/files/use-host-paths.ts'
import { formsOfRange } from '../../../../common/markdown/copy/selected-forms.ts'
import { copyForms, escapedHtml } from '../../../../kit/tools/clipboard-forms.ts'
import { isTypingTarget } from '../../../../kit/tools/is-typing-target.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { useScrollOwner } from '../message-scroller/index.ts'
import { registerPrintedChat, type PrintedChat } from '../printed-chats.ts'
import { formsOfParts, selectedParts, selectedTurns, textOfParts, type SelectedTurns } from './selected-turns.ts'
import type { PlacedTurn } from './transcript-layout.ts'

type WholeCopiesProps = {
  hasOlder: boolean
  /** Loads all turns from a message on. */
  loadThrough: (messageId: string) => Promise<unknown>
  turns: readonly PlacedTurn[]
}

/** Lets the person select, copy and print all or part of a transcript, although only few of its turns are drawn. */
export function WholeCopies({ hasOlder, loadThrough, turns }: WholeCopiesProps): undefined {
  const owner = useScrollOwner()
  /** Goes on once all older turns have loaded, with what then reads them. */
  const awaited = useRef<(partsOfAll: typeof partsOf) => void>(undefined)

  const partsOf = (selected: SelectedTurns) => {
    const { content } = owner.elements()
    const rowOf = (id: string) => content?.querySelector(`[data-message-id="${CSS.escape(id)}"]`)
    const isFoldOpen = (id: string) => Boolean(content?.querySelector(`[data-transcript-row="worked:${CSS.escape(id)}"] > [data-open]`))
    // The messages that a task received from its chat may be folded away as a whole.
    const shown = turns.flatMap(({ turn }) => (!turn.inherited || rowOf(turn.id) ? turn : []))
    return selectedParts(selected, shown, isFoldOpen)
  }
  const loadAll = (goOn: NonNullable<typeof awaited.current>, onError: (cause: unknown) => void) => {
    awaited.current = goOn
    loadThrough('').catch((cause: unknown) => {
      awaited.current = undefined
      onError(cause)
    })
  }
  /** Only turns near the view are drawn. */
  const isSelectionDrawn = () => {
    const gaps = Array.from(owner.elements().content?.querySelectorAll(':scope > [data-turn-gap]') ?? [])
    return !gaps.some((gap) => getSelection()?.containsNode(gap, true))
  }
  const isCutOff = ({ after }: SelectedTurns) => hasOlder && after === undefined
  /** Counts copies, because a later one must not be replaced by an earlier one that took longer. */
  const copies = useRef(0)
  const copyParts = async (parts: ReturnType<typeof partsOf>) => {
    const own = ++copies.current
    const forms = await formsOfParts(parts)
    if (own === copies.current) await copyForms(forms)
  }
  const copy = useEffectEvent((event: ClipboardEvent) => {
    const { content } = owner.elements()
    if (!content || event.defaultPrevented || isTypingTarget(event.target)) return
    const selected = selectedTurns(content)
    if (!selected || (isSelectionDrawn() && !isCutOff(selected))) return
    event.preventDefault()
    if (!isCutOff(selected)) {
      const parts = partsOf(selected)
      // The words can be pasted at once, and a moment later as they are drawn. If that fails, the words are still there.
      event.clipboardData?.setData('text/plain', textOfParts(parts))
      return void copyParts(parts).catch(() => {})
    }
    loadAll((partsOfAll) => void copyParts(partsOfAll(selected)).catch(failed), failed)
  })
  const goOn = useEffectEvent(() => {
    awaited.current?.(partsOf)
    awaited.current = undefined
  })
  useEffect(() => {
    if (!hasOlder) goOn()
  }, [hasOlder])

  const chatId = useLiveChat()
  const client = useQueryClient()
  const askHostPaths = useContext(HostPathsContext)
  const read = useEffectEvent(async (): Promise<PrintedChat> => {
    const { content } = owner.elements()
    const selected = content && selectedTurns(content)
    const wanted = selected ?? ALL
    const drawn = selected && isSelectionDrawn() ? getSelection()?.getRangeAt(0) : undefined
    const parts = isCutOff(wanted)
      ? await new Promise<ReturnType<typeof partsOf>>((resolve, reject) => loadAll((partsOfAll) => resolve(partsOfAll(wanted)), reject))
      : drawn
        ? [formsOfRange(drawn)]
        : partsOf(wanted)
    const name = client.getQueryData(chatListOptions.queryKey)?.find(({ id }) => id === chatId)?.title || 'Chat'
    const { htmlOfParts } = await import('./printed-parts.ts')
    const html = await htmlOfParts(
      parts,
      async (filePaths) => (chatId === undefined ? undefined : askHostPaths?.({ id: chatId, filePaths })) ?? {},
    )
    return { name, html: selected ? html : `<h1>${escapedHtml(name)}</h1>${html}` }
  })

  useEffect(() => {
    const { viewport } = owner.elements()
    const unregister = viewport && registerPrintedChat(viewport, () => read())
    viewport?.addEventListener('copy', copy)
    return () => {
      unregister?.()
      viewport?.removeEventListener('copy', copy)
    }
  }, [owner])
}

const ALL: SelectedTurns = { head: { text: '' }, tail: { text: '' } }

const failed = (cause: unknown) => toast.error('Couldn’t copy the chat', { description: 'Nothing was copied. Try again.', cause })
