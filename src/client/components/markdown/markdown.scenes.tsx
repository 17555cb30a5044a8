import { useEffect, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { FilePiecesContext } from './contexts.ts'
import { Markdown, type MarkdownProps } from './markdown.tsx'
import { Prose } from './prose.tsx'
import { SAMPLE_REPLY } from './sample-reply.ts'
import { loadStage } from './pipeline/stages.ts'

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

export const MoreOfIt = () => (
  <Page>
    <Markdown markdown={MORE} />
  </Page>
)

/** Grows by the tests' hand: `window.write(text, isStreaming)`. */
export function Growing() {
  const [props, setProps] = useState<MarkdownProps>({ markdown: '', isStreaming: true })
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    // Each piece is drawn by itself, also on a machine that is too busy for a frame.
    const write = (markdown: string, isStreaming: boolean) => flushSync(() => setProps({ markdown, isStreaming }))
    Object.assign(window, { write, sample: SAMPLE_REPLY })
    void Promise.all([loadStage('html'), loadStage('math')]).then(() => setReady(true))
  }, [])
  // Only then is the scene there for its test, which counts what each piece of text draws.
  if (!isReady) return null
  return (
    <Page>
      <FilePiecesContext value={COUNTED}>
        <Markdown {...props} />
      </FilePiecesContext>
    </Page>
  )
}

/** A link to a file is drawn anew whenever the block around it is. */
const draws: Record<string, number> = {}
const COUNTED = {
  FileLink({ children, path }: { children?: ReactNode; path: string }) {
    draws[path] = (draws[path] ?? 0) + 1
    return <span>{children}</span>
  },
}
Object.assign(window, { draws })
