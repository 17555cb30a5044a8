/*
 * Shows samples of text as chats and the interface set them, each with a title, a note and the
 * font size that the browser computed. The states list gives the order and the titles, and
 * SPECIMENS supplies the note and the sample for the same id. After mounting, each specimen looks
 * for formatted text inside itself and measures it, so the size shown comes from the styles in
 * force and not from a number kept here.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { SAMPLE_REPLY } from '../../../common/markdown/sample-reply.ts'
import { TRANSCRIPT_COLUMN } from '../../../features/chat/chat-screen/around-transcript.tsx'
import { SessionMarkdown } from '../../../common/markdown/session-markdown.tsx'
import { cn } from '../../../kit/tools/cn.ts'
import { DebugPageScroller, DebugState } from '../debug-state.tsx'
import { typographyStates, type SpecimenId } from './typography-states.ts'

/**
 * The empty lines are part of the Markdown: they separate paragraphs, heading and list. The
 * backticks are escaped because the text is itself a template string.
 */
const REPLY = `With 34 of you, it comes to **€ 227.75 each**. Book the hostel first: its price holds until 15 January.

## What to settle first

1. Tell the hostel how many singles you need.
2. Ask the coach company for 49 seats, since the smaller coach is full with luggage.

It rained last year, so I would take the covered seats for the second evening too. They cost \`€ 3\` more.`

const ANSWER = `## Groups

- 3 nights: € 114
- Breakfast: included`

/**
 * The first class in each entry must be the one for the size, as it alone is printed beside the
 * words: "text-xl font-semibold tracking-tight" is shown as "text-xl". The whole string is also
 * the row's React key.
 */
const SIZES = [
  ['text-xl font-semibold tracking-tight', 'Good morning, Maren'],
  ['text-lg font-semibold', 'Delete “Notes from Thursday”?'],
  ['text-read', 'A reply is read at this size.'],
  ['text-base', 'Notes, card titles and what you type'],
  ['text-sm', 'Rows, buttons and menus'],
  ['text-xs text-muted-foreground', 'Times and captions'],
] as const

/** Text in the style of a reply. */
const TranscriptProse = ({ children }: { children: string }) => (
  <SessionMarkdown className="max-w-none" headings="session" markdown={children} size="md" />
)

/**
 * These elements are created as the module loads, so TranscriptProse and the texts they use have
 * to be declared above. The record type asks for an entry for each id in typographyStates.
 */
const SPECIMENS: Readonly<Record<SpecimenId, { note: string; sample: ReactNode }>> = {
  reply: { note: 'As most replies are: a few paragraphs, a heading, a list.', sample: <TranscriptProse>{REPLY}</TranscriptProse> },
  everything: {
    note: 'Tables, sums, code, tasks, quotes, notes and what unfolds.',
    sample: <TranscriptProse>{SAMPLE_REPLY}</TranscriptProse>,
  },
  'tool-text': { note: 'Smaller than a reply, in the cards of opened steps.', sample: <SessionMarkdown markdown={ANSWER} /> },
  interface: {
    note: 'Titles, rows, buttons and captions outside written text.',
    sample: SIZES.map(([size, words]) => (
      <p className={cn('mb-2 flex items-baseline justify-between gap-4', size)} key={size}>
        {words}
        <code className="font-mono text-xs font-normal text-muted-foreground">{size.split(' ')[0]}</code>
      </p>
    )),
  },
}

/** A sample in the width of a chat, with the font size that it actually has. */
function Specimen({ children, note, title }: { children: ReactNode; note: string; title: string }) {
  const sample = useRef<HTMLDivElement>(null)
  // Stays empty when there is nothing to measure, as with the interface sample, whose rows name
  // their own size classes instead.
  const [type, setType] = useState('')
  // A layout effect sets the size before the browser paints, so the empty text doesn't flash. With
  // no dependencies it measures once per mount, and a later change of font size is not picked up.
  useLayoutEffect(() => {
    // Takes the first match, so one size stands for the whole specimen, even where headings or
    // code inside it differ.
    const prose = sample.current?.querySelector('.prose')
    if (!prose) return
    // Computed values come in pixels whatever unit the styles use: 16px text on 24px lines would
    // read "16px / 24px".
    const { fontSize, lineHeight } = getComputedStyle(prose)
    setType(`${fontSize} / ${lineHeight}`)
  }, [])
  return (
    <section className="border-t border-border pt-4">
      <div className="flex items-baseline justify-between gap-4">
        <h2 className="text-base font-semibold">{title}</h2>
        <code className="font-mono text-xs text-muted-foreground">{type}</code>
      </div>
      <p className="mb-4 text-muted-foreground">{note}</p>
      <div className={TRANSCRIPT_COLUMN} ref={sample}>
        <div className="min-w-0">{children}</div>
      </div>
    </section>
  )
}

/** Formatted text in the style of chats. */
export const TypographyScreen = () => (
  <DebugPageScroller className="@container">
    <div className="grid grid-cols-[minmax(0,1fr)] gap-10 px-6 py-7 text-sm">
      {typographyStates.map(({ id, label }) => (
        <DebugState id={id} key={id}>
          <Specimen note={SPECIMENS[id].note} title={label}>
            {SPECIMENS[id].sample}
          </Specimen>
        </DebugState>
      ))}
    </div>
  </DebugPageScroller>
)
