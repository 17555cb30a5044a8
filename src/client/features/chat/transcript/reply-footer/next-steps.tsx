import { CornerDownRight } from 'lucide-react'
import { createContext, useContext } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

/** Messages that the chat suggests sending next. The chat's screen provides them. */
type NextSteps = { lines: readonly string[]; onSend: (line: string) => void; isBoxEmpty: boolean }
export const NextStepsContext = createContext<NextSteps | undefined>(undefined)

export const useHasNextSteps = (): boolean => Boolean(useContext(NextStepsContext)?.lines.length)

/** One row for each suggestion. Its arrow is aligned with the footer's first button. */
export function NextStepRows() {
  const steps = useContext(NextStepsContext)
  if (!steps?.lines.length) return null
  return (
    // Dim the suggestions while the person is writing something else.
    <ul className={cn('flex flex-col transition-opacity', !steps.isBoxEmpty && 'opacity-60')} data-slot="next-steps">
      {steps.lines.map((line) => (
        <li key={line}>
          <button
            className="-ml-1 flex min-h-7 max-w-full items-start gap-2 rounded-sm px-1 py-1 pr-2 text-left text-sm text-soft-foreground transition-colors hover:bg-accent hover:text-foreground"
            // Ignore the second click of a double click, which would send the message twice.
            onClick={({ detail }) => detail < 2 && steps.onSend(line)}
            type="button"
          >
            <span className="grid h-4.5 w-5 shrink-0 place-items-center text-muted-foreground">
              <CornerDownRight absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />
            </span>
            {line}
          </button>
        </li>
      ))}
    </ul>
  )
}
