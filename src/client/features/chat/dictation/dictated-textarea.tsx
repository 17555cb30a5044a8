import type { ComponentProps } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Textarea } from '../../../kit/ui/textarea.tsx'
import { DictationControls } from './dictation-controls.tsx'
import { landingWords } from './landing-words.ts'
import { isDictating } from './session/dictation.ts'
import type { DictationSession } from './session/use-dictation.ts'

type DictatedTextareaProps = ComponentProps<typeof Textarea> & { dictation: DictationSession }

/** A text box with a microphone, for people who can dictate. The session comes from `useDictatedText`. */
export function DictatedTextarea({ className, dictation, ...props }: DictatedTextareaProps) {
  const isUnderWay = isDictating(dictation.phase)
  const canDictate = dictation.isLoggedIn || isUnderWay
  // The text box must stay the same element when somebody logs in, so that it keeps the focus.
  return (
    <div className="relative grid">
      <Textarea {...props} className={cn(className, canDictate && 'pb-10')} />
      {canDictate && (
        <div className="pointer-events-none absolute inset-x-px bottom-px flex h-9 items-center gap-2 rounded-b-md bg-field px-1">
          <div className="min-w-0 flex-1">{isUnderWay && <DictationReadout dictation={dictation} />}</div>
          <DictationControls className="pointer-events-auto" dictation={dictation} disabled={props.disabled} size="sm" />
        </div>
      )}
    </div>
  )
}

/** The last of the words heard so far, or a line that replaces them. */
function DictationReadout({ dictation }: { dictation: DictationSession }) {
  const { interim, settled } = landingWords(dictation)
  return (
    <p aria-live="polite" className="flex justify-end truncate pl-1.5 text-xs text-muted-foreground" data-slot="dictation-readout">
      <span className="mr-auto shrink-0">{[settled, interim].filter(Boolean).join(' ') || 'Listening…'}</span>
    </p>
  )
}
