import type { ComponentProps } from 'react'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { ICONS, MARK_WEIGHT } from './note-marks.ts'
import type { NoteStack } from './stacks.ts'

/** The most lines that a stack shows. One with more notes shows three of them and a count. */
export const MOST_LINES = 4
const SHOWN_OF_MANY = 3

function NoteMark({ note: { mark } }: { note: Pick<DeveloperNote, 'mark'> }) {
  const Icon = ICONS[mark]
  return <Icon absoluteStrokeWidth aria-hidden data-dn="mark" size={12} strokeWidth={MARK_WEIGHT} />
}

type LineProps = ComponentProps<'button'> & {
  /** The line is shown if the stack has room for at least this many lines. */
  fits: number
  isCardHere: boolean
  isError?: boolean
}

/** Only for the pointer: in a long chat, the Tab key would otherwise stop at hundreds of these. */
const Line = ({ fits, isCardHere, isError = false, ...props }: LineProps) => (
  <button
    data-dn="line"
    data-error={isError ? '' : undefined}
    data-fits={fits}
    data-open={isCardHere ? '' : undefined}
    tabIndex={-1}
    type="button"
    {...props}
  />
)

const NoteLine = ({ fits, isCardHere, note }: { fits: number; isCardHere: boolean; note: DeveloperNote }) => (
  <Line aria-label={note.label} data-note={note.id} fits={fits} isCardHere={isCardHere} isError={note.isError}>
    <NoteMark note={note} />
  </Line>
)

type CountLineProps = { at: number; cardKey: string | undefined; count: number; listKey: string }

/** Counts the notes that are hidden when the stack has room for only `at` lines. */
const CountLine = ({ at, cardKey, count, listKey }: CountLineProps) => (
  <Line data-count-at={at} data-list={listKey} fits={at} isCardHere={cardKey === `${listKey}@${at}`}>
    <span data-dn="count">+{count}</span>
  </Line>
)

type StackProps = { cardKey: string | undefined; stack: NoteStack }

/** All lines that a stack may show. The style sheet hides those that don't fit. */
export function StackLines({ cardKey, stack }: StackProps) {
  const notes = stack.notes.toSorted((one, other) => Number(other.isError ?? false) - Number(one.isError ?? false))
  const count = notes.length
  const isErrorFirst = notes[0].isError ?? false
  const fitsAt = (at: number) => ((at === 0 && isErrorFirst) || (count <= MOST_LINES && at === count - 1) ? at + 1 : at + 2)
  const counts = Array.from({ length: Math.min(count - 1, MOST_LINES) }, (_, at) => at + 1).filter((at) => at > 1 || !isErrorFirst)
  return (
    <>
      {notes.slice(0, count > MOST_LINES ? SHOWN_OF_MANY : count).map((note, at) => (
        <NoteLine fits={fitsAt(at)} isCardHere={cardKey === note.id} key={note.id} note={note} />
      ))}
      {counts.map((at) => (
        <CountLine at={at} cardKey={cardKey} count={count - at + 1} key={at} listKey={stack.key} />
      ))}
    </>
  )
}

/** The mark beside a Worked row for the notes of the work folded in it. */
export function FoldLine({ cardKey, stack: { key, notes } }: StackProps) {
  const isCardHere = cardKey === `${key}@0`
  const isOne = notes.length === 1
  const marked = isOne ? notes[0] : notes.find(({ isError }) => isError)
  return (
    <>
      {marked && (
        <Line aria-label={marked.label} data-list={key} fits={1} isCardHere={isOne && isCardHere} isError={marked.isError}>
          <NoteMark note={marked} />
        </Line>
      )}
      {!isOne && (
        <Line aria-label={`${notes.length} notes`} data-list={key} fits={1} isCardHere={isCardHere}>
          <span data-dn="count">{notes.length}</span>
        </Line>
      )}
    </>
  )
}
