import { useEffect, useEffectEvent, useRef } from 'react'
import { commandKeyHeld } from '../../../../../shared/os-conventions.ts'
import { copyForms } from '../../../../kit/tools/clipboard-forms.ts'
import { isTypingTarget } from '../../../../kit/tools/is-typing-target.ts'
import { selectSurface } from '../../../../kit/tools/select-surface.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { useScrollOwner } from '../message-scroller/index.ts'
import { formsOfParts, selectedParts, selectedTurns, textOfParts, type SelectedTurns } from './selected-turns.ts'
import type { PlacedTurn } from './transcript-layout.ts'
import { letterOf } from '../../../../../shared/accelerators.ts'

type WholeCopiesProps = {
  hasOlder: boolean
  /** Loads all turns from a message on. */
  loadThrough: (messageId: string) => Promise<unknown>
  turns: readonly PlacedTurn[]
}

/** Lets the person select and copy all or part of a transcript, although only few of its turns are drawn. */
export function WholeCopies({ hasOlder, loadThrough, turns }: WholeCopiesProps): undefined {
  const owner = useScrollOwner()
  /** A selection to copy once all older turns have loaded. */
  const awaited = useRef<SelectedTurns>(undefined)

  const partsOf = (selected: SelectedTurns) => {
    const { content } = owner.elements()
    const rowOf = (id: string) => content?.querySelector(`[data-message-id="${CSS.escape(id)}"]`)
    const isFoldOpen = (id: string) => Boolean(content?.querySelector(`[data-transcript-row="worked:${CSS.escape(id)}"] > [data-open]`))
    // The messages that a task received from its chat may be folded away as a whole.
    const shown = turns.flatMap(({ turn }) => (!turn.inherited || rowOf(turn.id) ? turn : []))
    return selectedParts(selected, shown, isFoldOpen)
  }
  /** Counts copies, because a later one must not be replaced by an earlier one that took longer. */
  const copies = useRef(0)
  const copyParts = async (parts: ReturnType<typeof partsOf>) => {
    const own = ++copies.current
    const forms = await formsOfParts(parts)
    if (own === copies.current) await copyForms(forms)
  }
  const copy = useEffectEvent((event: ClipboardEvent) => {
    const { content } = owner.elements()
    if (!content || isTypingTarget(event.target)) return
    const selection = getSelection()
    const gaps = Array.from(content.querySelectorAll(':scope > [data-turn-gap]'))
    const isDrawn = !gaps.some((gap) => selection?.containsNode(gap, true))
    const selected = selectedTurns(content)
    const isAwaited = hasOlder && selected !== undefined && selected.after === undefined
    if (!selected || (isDrawn && !isAwaited)) return
    event.preventDefault()
    if (!isAwaited) {
      const parts = partsOf(selected)
      // The words can be pasted at once, and a moment later as they are drawn. If that fails, the words are still there.
      event.clipboardData?.setData('text/plain', textOfParts(parts))
      return void copyParts(parts).catch(() => {})
    }
    awaited.current = selected
    loadThrough('').catch((cause: unknown) => {
      awaited.current = undefined
      failed(cause)
    })
  })
  const copyAwaited = useEffectEvent(() => {
    if (awaited.current) copyParts(partsOf(awaited.current)).catch(failed)
    awaited.current = undefined
  })
  useEffect(() => {
    if (!hasOlder) copyAwaited()
  }, [hasOlder])

  useEffect(() => {
    const { viewport } = owner.elements()
    const onKeyDown = (event: KeyboardEvent) => {
      const isSelectAll = commandKeyHeld(event) && letterOf(event) === 'a' && !event.shiftKey && !event.altKey
      if (isSelectAll && !isTypingTarget(event.target) && selectSurface()) event.preventDefault()
    }
    viewport?.addEventListener('copy', copy)
    viewport?.addEventListener('keydown', onKeyDown)
    return () => {
      viewport?.removeEventListener('copy', copy)
      viewport?.removeEventListener('keydown', onKeyDown)
    }
  }, [owner])
}

const failed = (cause: unknown) => toast.error('Couldn’t copy the chat', { description: 'Nothing was copied. Try again.', cause })
