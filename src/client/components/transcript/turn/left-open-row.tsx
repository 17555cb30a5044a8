import { Button } from '../../ui/button.tsx'
import { Delayed } from '../../ui/delayed.tsx'
import { useTranscriptActions } from './actions-context.ts'
import type { LeftOpen } from './left-open.ts'

/** An agent that is about to begin, or that this window has yet to hear of, is no reason to say anything. */
const AT_REST_MS = 1500

const WORDS: Record<LeftOpen, string> = {
  unanswered: 'This wasn’t answered.',
  'broken-off': 'This stopped before it was done.',
}

/** Stands under a chat that came to rest without an end, with the one press that has it go on. */
export function LeftOpenRow({ how }: { how: LeftOpen }) {
  const actions = useTranscriptActions()
  if (!actions?.onContinue) return null
  const { onContinue, onRunAgain } = actions
  // What the person wrote is all there is to answer: it needs no further words.
  const goOn = how === 'unanswered' ? () => onRunAgain?.({ ifIdle: true }) : onContinue
  return (
    <Delayed ms={AT_REST_MS}>
      <div className="flex min-h-7 items-center gap-3 pt-1 text-sm text-muted-foreground" data-slot="left-open" role="status">
        {WORDS[how]}
        <Button onClick={({ detail: clicks }) => clicks < 2 && goOn()} size="sm" type="button">
          Continue
        </Button>
      </div>
    </Delayed>
  )
}
