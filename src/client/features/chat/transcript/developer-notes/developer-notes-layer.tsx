/*
 * Draws marks beside the transcript's rows and a card with the details of one mark. The notes are
 * grouped into stacks, and a generated style sheet names the rows as CSS anchors to which each
 * stack's inline style refers, so the browser does the placing. `useNoteCard` gets the stacks and
 * the scroller's viewport and returns the card to show. That card is a single note or a list from
 * which a note can be opened.
 */
import { memo, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { anchorRules, stackStyle } from './anchors.ts'
import { LAYER_STYLE } from './layer-style.ts'
import { FoldLine, StackLines } from './lines.tsx'
import { NoteCard, NoteList } from './note-cards.tsx'
import { useDeveloperNotes } from './notes-query.ts'
import { stacksOf, type NoteCardShown, type NoteStack } from './stacks.ts'
import { useNoteCard } from './use-note-card.ts'

export type DeveloperNotesLayerProps = { chatId: ChatId; sessionId: SessionId }

/** Marks in the transcript's margins for everything that its model was told. It is drawn inside the scroller, behind the rows. */
export function DeveloperNotesLayer({ chatId, sessionId }: DeveloperNotesLayerProps) {
  const notes = useDeveloperNotes(chatId, sessionId)
  const stacks = useMemo(() => stacksOf(notes), [notes])
  // State rather than a ref, so that finding the viewport renders again and `useNoteCard` receives
  // it. It is null on the first render.
  const [viewport, setViewport] = useState<HTMLElement | null>(null)
  const { card, show } = useNoteCard(stacks, viewport)
  return (
    <>
      <ViewportProbe onFound={setViewport} />
      <style>{LAYER_STYLE}</style>
      <Stacks cardKey={card?.key} cardStack={card?.stack} stacks={stacks} />
      {card && (
        <CardFrame key={card.key} side={card.side}>
          {card.kind === 'note' ? (
            <NoteCard chatId={chatId} note={card.note} sessionId={sessionId} />
          ) : (
            // Keep the card beside the line with the count, because the note's own line may be hidden.
            <NoteList notes={card.notes} onOpen={(note) => show({ ...card, kind: 'note', note }, true)} />
          )}
        </CardFrame>
      )}
    </>
  )
}

type StacksProps = { cardKey: string | undefined; cardStack: string | undefined; stacks: readonly NoteStack[] }

function Stacks({ cardKey, cardStack, stacks }: StacksProps) {
  // Each style depends on the whole list, because a stack's bottom edge may come from the stacks
  // after it. A change to one stack therefore recomputes them all.
  const placed = useMemo(() => stacks.map((stack, index) => ({ stack, style: stackStyle(stacks, index) })), [stacks])
  const rules = useMemo(() => anchorRules(stacks), [stacks])
  return (
    <>
      <style>{rules}</style>
      {placed.map(({ stack, style }) => (
        <div
          data-dn="stack"
          data-has-room={style.bottom === undefined ? undefined : ''}
          data-key={stack.key}
          data-side={stack.side}
          key={stack.key}
          style={style}
        >
          <Lines cardKey={cardStack === stack.key ? cardKey : undefined} stack={stack} />
        </div>
      ))}
    </>
  )
}

/**
 * Only the stack that the card belongs to gets a `cardKey`. Opening a card thus leaves the lines
 * of the other stacks as they are, as long as their stack objects stay the same.
 */
const Lines = memo(function Lines(props: { cardKey: string | undefined; stack: NoteStack }) {
  return props.stack.fold === undefined ? <StackLines {...props} /> : <FoldLine {...props} />
})

/**
 * Defined outside the component, so React calls it only on mounting, and with null on unmounting.
 * An inline function would run again after each render.
 */
const raise = (element: HTMLElement | null) => element?.showPopover()

/** A card on the top layer, so that the transcript's edges don't cut it off. */
const CardFrame = ({ children, side }: { children: ReactNode; side: NoteCardShown['side'] }) => (
  <div
    className="inset-auto mx-1.5 my-0 flex max-h-[48vh] w-[min(26rem,100vw-4rem)] flex-col rounded-lg border border-border bg-popover px-3 py-2 text-popover-foreground shadow-md"
    data-dn="card"
    data-side={side}
    popover="manual"
    ref={raise}
  >
    {children}
  </div>
)

/** Finds the viewport of the scroller around it. */
function ViewportProbe({ onFound }: { onFound: (viewport: HTMLElement) => void }) {
  const probe = useRef<HTMLSpanElement>(null)
  // Runs before the browser paints, so the render with the viewport follows at once. Without such
  // a scroller around it, `onFound` isn't called and the viewport stays null.
  useLayoutEffect(() => {
    const viewport = probe.current?.closest<HTMLElement>('[data-slot="message-scroller-viewport"]')
    if (viewport) onFound(viewport)
  }, [onFound])
  return <span hidden ref={probe} />
}
