/*
 * Draws code as a row of runs and colours them separately, so a long block doesn't turn into token
 * elements all at once. The code is cut into runs straight away, while a syntax reading of a
 * deferred copy follows in steps. Each run receives the reading only once that covers its text,
 * and stays plain until then. Joined in order, the runs must give back exactly the code, because
 * `from` is used as an offset into both.
 */
import { memo, useDeferredValue, useMemo, type ReactNode } from 'react'
import { useNearViewport } from '../../kit/hooks/use-near-viewport.ts'
import { useSyntaxReading } from './syntax-highlight.ts'
import type { SyntaxReading } from './syntax-reading.ts'

/** Code is highlighted in runs of this many lines, each once it comes near the view. */
const RUN_LINES = 60

/** Highlighted code. The plain text is shown at once and coloured later, so highlighting never delays code that arrives or is typed. */
export function CodeBlock({ code, language }: { code: string; language?: string }) {
  const runs = useMemo(() => runsOf(code), [code])
  const reading = useSyntaxReading(useDeferredValue(code), language)
  return (
    <pre className="code-highlight" data-language={language?.toLowerCase()}>
      <code>
        {runs.map(({ from, text }, index) => (
          <CodeRun
            from={from}
            // The lines after a run can still change how its end is highlighted.
            isSettled={index < runs.length - 2}
            isShort={runs.length <= 2}
            key={index}
            reading={reading && covers(reading, from, text) ? reading : undefined}
            text={text}
          />
        ))}
      </code>
    </pre>
  )
}

type Run = { from: number; text: string }

function runsOf(code: string): Run[] {
  const runs: Run[] = []
  for (let from = 0; from < code.length;) {
    let end = from
    // `end` moves to the start of the next line. When no newline is left, `indexOf` gives -1, the
    // sum is 0 and `|| -1` ends the loop, so the run takes the rest. For "a\nb", `end` goes 0, 2,
    // -1.
    for (let line = 0; line < RUN_LINES && end >= 0; line++) end = code.indexOf('\n', end) + 1 || -1
    runs.push({ from, text: code.slice(from, end < 0 ? undefined : end) })
    from = end < 0 ? code.length : end
  }
  return runs
}

/**
 * The reading may belong to older code or have stopped early. A run of 500 characters from 3000
 * needs an `end` of at least 3500 and the same text at that offset.
 */
const covers = ({ code, end }: SyntaxReading, from: number, text: string) => end >= from + text.length && code.startsWith(text, from)

type CodeRunProps = Run & { isSettled: boolean; isShort: boolean; reading?: SyntaxReading }

/**
 * A settled run that already has a reading ignores newer ones, so code that grows at its end
 * redraws only the last runs. With five runs, the first three are settled.
 */
const CodeRun = memo(
  function CodeRun({ from, isShort, reading, text }: CodeRunProps) {
    const { isNear, ref } = useNearViewport()
    const isSeen = isNear || isShort
    const coloured = useMemo(() => (reading && isSeen ? colour(text, from, reading) : text), [from, isSeen, reading, text])
    return (
      <span className="code-run" ref={isShort ? undefined : ref}>
        {coloured}
      </span>
    )
  },
  (before, now) =>
    before.text === now.text &&
    before.from === now.from &&
    (before.reading === now.reading || (now.isSettled && before.reading !== undefined)),
)

/**
 * Token offsets count from the start of the code, so they are clipped to the run and shifted by
 * `from`. For 50 characters from 100, a token at 90–110 colours the first 10 here, and the run
 * before colours its own part.
 */
function colour(text: string, from: number, { eachToken }: SyntaxReading): ReactNode[] {
  const pieces: ReactNode[] = []
  let done = from
  const put = (start: number, end: number, classes?: string) => {
    const piece = text.slice(start - from, end - from)
    if (!piece) return
    const token = (
      <span className={classes} key={start}>
        {piece}
      </span>
    )
    pieces.push(classes ? token : piece)
  }
  eachToken(from, from + text.length, (start, end, classes) => {
    const [first, last] = [Math.max(start, from), Math.min(end, from + text.length)]
    if (last <= first) return
    put(done, first)
    put(first, last, classes)
    done = last
  })
  // Text after the last token, or the whole run if it has none, is added plain.
  put(done, from + text.length)
  return pieces
}
