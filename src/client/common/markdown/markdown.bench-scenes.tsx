/*
 * Provides two scenes that put their measuring functions on `window.bench`, where a script outside
 * the page calls them. Each function changes React state and returns the milliseconds that drawing
 * and layout took. The long texts are built once, when the module loads, so building them isn't
 * part of a measurement.
 */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { CodeBlock } from '../code-blocks/code-block.tsx'
import { Markdown } from './markdown.tsx'
import { loadStage } from './pipeline/stages.ts'
import { Prose } from './prose.tsx'
import { SAMPLE_REPLY } from './sample-reply.ts'

// Loaded before a scene can be drawn, so that no stage arrives in the middle of a measurement.
await Promise.all((['arriving', 'html', 'math'] as const).map(loadStage))

const [BODY, DEFINITIONS] = SAMPLE_REPLY.split('* * *')
const SECTIONS = Array.from({ length: 100 }, (_, index) => BODY.replace('With 34', `${index}. With`)).join('\n')
/**
 * The sections are cut to leave room for the definitions, which must stay whole at the end.
 * Together they have at most 200,002 characters, counting the two line breaks.
 */
const REPLY = `${SECTIONS.slice(0, 200_000 - DEFINITIONS.length)}\n\n${DEFINITIONS}`
const PIECES = 2000
const repeated = (line: (index: number) => string) => Array.from({ length: 1000 }, (_, index) => line(index)).join('')
/** A whole reply, and single long blocks. */
const TEXTS = {
  reply: REPLY,
  list: repeated(
    (index) => `- **Stop ${index}** in [Ghent](https://hostel.example/${index})\n  - the coach waits at the school\n  - \`€ ${index}\`\n`,
  ),
  table: `| Stop | Price | Note |\n| --- | --- | --- |\n${repeated((index) => `| Ghent ${index} | € ${index} | by the **old** school |\n`)}`,
  quote: repeated((index) => `> The coach ${index} was late, and *nobody* knew when the next would come.\n>\n`),
}
export type BenchText = keyof typeof TEXTS
const CODE = Array.from({ length: 10_000 }, (_, line) => `  const value${line} = compute(${line}, "text ${line}") // ${line}`).join('\n')
const after = () => new Promise((resolve) => setTimeout(resolve))

/** How long the work blocks the page, including layout. */
function timed(work: () => void): number {
  const began = performance.now()
  // Without `flushSync`, React could draw after the clock has stopped.
  flushSync(work)
  document.body.getBoundingClientRect()
  return performance.now() - began
}

export function StreamBench() {
  const [text, setText] = useState('')
  const stream = async (from: number, to: number, kind: BenchText = 'reply') => {
    const whole = TEXTS[kind]
    // This may be a fraction. 200,002 characters give 100.001, and `slice` drops what is left
    // over, so piece 1900 ends at 190,001.
    const size = whole.length / PIECES
    flushSync(() => setText(''))
    flushSync(() => setText(whole.slice(0, from * size)))
    // Lay out the existing text before the first piece arrives.
    document.body.getBoundingClientRect()
    await after()
    let total = 0
    for (let piece = from + 1; piece <= to; piece++) {
      total += timed(() => setText(whole.slice(0, piece * size)))
      // The pause lets waiting tasks run, and its time isn't counted.
      if (piece % 20 === 0) await after()
    }
    return total / (to - from)
  }
  Object.assign(window, { bench: { stream } })
  return (
    <Prose className="w-(--transcript-column)" headings="session" size="md">
      <Markdown isStreaming markdown={text} />
    </Prose>
  )
}

export function CodeBench() {
  const [shown, setShown] = useState<'code' | 'plain'>()
  const code = async (isHighlighted: boolean) => {
    // Removes what an earlier call showed, so that the block is mounted from nothing.
    flushSync(() => setShown(undefined))
    await after()
    return timed(() => setShown(isHighlighted ? 'code' : 'plain'))
  }
  Object.assign(window, { bench: { code } })
  return (
    <Prose headings="session" size="md">
      {shown === 'code' && <CodeBlock code={CODE} language="ts" />}
      {shown === 'plain' && <pre className="code-highlight">{CODE}</pre>}
    </Prose>
  )
}
