/*
 * Draws fixed Markdown samples on a plain page, and one text that a test drives from outside. The
 * static scenes pass a constant through Page to Markdown. Growing keeps Markdown's props in state
 * instead, and each window.write replaces them with the whole text so far. Meanwhile COUNTED draws
 * the file links and counts them in draws, which the test reads from window.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { FilePiecesContext } from './contexts.ts'
import { Markdown, type MarkdownProps } from './markdown.tsx'
import { Prose } from './prose.tsx'
import { SAMPLE_REPLY } from './sample-reply.ts'
import { loadStage } from './pipeline/stages.ts'
import { readTableContents } from './table/copy-table.ts'

const Page = ({ children }: { children: ReactNode }) => (
  <main className="min-h-screen bg-background p-8">
    <Prose className="mx-auto max-w-(--transcript-column)" headings="session" size="md">
      {children}
    </Prose>
  </main>
)

export const Reply = () => (
  <Page>
    <Markdown markdown={SAMPLE_REPLY} />
  </Page>
)

const MORE = `
Hello there. See [the plan](My Notes/plan.md), [your memory of it](tesselwick://memory/Tour) and https://coaches.example/ghent.
Press <kbd>Ctrl</kbd>+<kbd>K</kbd>, or open [Settings](tesselwick://settings/zoom).

![A map](https://maps.example/ghent.png)

\`\`\`message
To: Marta <marta@choir.example>, Jonas
Subject: Seats in the coach

Hello Marta,

could you tell me by Friday how many of us come?
\`\`\`

\`\`\`mermaid
flowchart LR
  A[Count heads] --> B{More than 35?}
  B -->|yes| C[49 seats]
  B -->|no| D[35 seats]
\`\`\`

\`\`\`py
${Array.from({ length: 60 }, (_, line) => `print("line ${line}", ${line} * 2)  # comes again`).join('\n')}
\`\`\`

\`\`\`files
out/Tour budget.xlsx
out/
\`\`\`

1. One
   1. Inside
10. Ten

| Name | Where it is kept for the next tour | Until | Who has it | What it costs to replace it when it is lost | Notes of last year |
| --- | --- | --- | --- | --- | --- |
| Keys | In the green box behind the piano in the school’s hall | May | Marta | 40 | Two were missing and came back by mail |
| Flag | With the hostel | June | Jonas | 15 | None |
`

/**
 * The double dollars stay as written, because in a template literal only a dollar before a brace
 * starts an expression.
 */
const TABLES = `
What the shops ask for, with the weight that the train allows:

| Model | Price | Weight | Battery | What the testers say of it | Where to get it | Notes |
| --- | --- | --- | --- | --- | --- | --- |
| Lumen Air 13 (2026) | € 1,149 to € 1,299 | about 1.28 kg | up to 18 h | Quiet, light and bright enough for the train; the keys are shallow | Two shops in Ghent and one by mail | Comes with 16 GB |
| Norda Book 14 | from € 899 | about 1.41 kg | up to 11 h | A good keyboard, a dull screen | By mail | 8 GB, which is little |

| Model | Price |
| --- | --- |
| Lumen Air | € 1,149 |
| Norda Book $$x^2$$ | € 899 |

| One | Two | Three | Four | Five | Six | Seven | Eight | Nine | Ten | Eleven | Twelve | Thirteen | Fourteen |
| --- | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- | --- |
| 1,000.00 | 2,000.00 | 3,000.00 | 4,000.00 | 5,000.00 | 6,000.00 | 7,000.00 | 8,000.00 | 9,000.00 | 10,000.00 | 11,000.00 | 12,000.00 | 13,000.00 | 14,000.00 |
`

/** Includes the space beside the column, like in a chat. */
Object.assign(window, { readTableContents })
/**
 * The room is half of what the container has beyond the column, less 1.25rem, and at least 0. With
 * a container of 1000px, a column of 700px and 16px to the rem, that is 150px - 20px = 130px.
 */
export const Tables = () => (
  <div className="@container [--table-room:max(0px,(100cqw-var(--transcript-column))/2-1.25rem)]">
    <Page>
      <Markdown markdown={TABLES} />
    </Page>
  </div>
)

export const MoreOfIt = () => (
  <Page>
    <Markdown markdown={MORE} />
  </Page>
)

/** The test extends the text with `window.write(text, isStreaming)`. */
export function Growing() {
  const [props, setProps] = useState<MarkdownProps>({ markdown: '', isStreaming: true })
  const [isReady, setReady] = useState(false)
  // A write that comes before the stages have loaded is kept in props, and drawn when isReady
  // turns true.
  useEffect(() => {
    // Draws each piece separately, even if the computer is too busy for a frame.
    const write = (markdown: string, isStreaming: boolean) => flushSync(() => setProps({ markdown, isStreaming }))
    Object.assign(window, { write, sample: SAMPLE_REPLY })
    void Promise.all((['arriving', 'html', 'math'] as const).map(loadStage)).then(() => setReady(true))
  }, [])
  // Wait until then, because the test counts how much each piece of text draws.
  if (!isReady) return null
  // COUNTED is one object for the whole module. A new one on each render would draw the context's
  // readers again and spoil the counts.
  return (
    <Page>
      <FilePiecesContext value={COUNTED}>
        <Markdown {...props} />
      </FilePiecesContext>
    </Page>
  )
}

/** A link to a file is drawn again whenever its block is. */
const draws: Record<string, number> = {}
const COUNTED = {
  FileLink({ children, path }: { children?: ReactNode; path: string }) {
    // Thrown while rendering, so it reaches the nearest error boundary, and before the count, so
    // this path gets no entry in draws.
    if (path === 'no-card.md') throw new Error('This file has no card')
    draws[path] = (draws[path] ?? 0) + 1
    return <span>{children}</span>
  },
}
Object.assign(window, { draws })
