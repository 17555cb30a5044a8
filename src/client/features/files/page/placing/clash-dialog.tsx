import { useId, useState } from 'react'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { AlertDialogDescription, AlertDialogFooter, AlertDialogHeader, AlertDialogTitle } from '../../../../kit/ui/alert-dialog.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Checkbox } from '../../../../kit/ui/checkbox.tsx'
import type { Clash, ClashAnswer } from './answer-clashes.ts'

/** What is being done, for the text of the questions. */
export type PlacingVerb = 'copying' | 'moving'

type ClashDialogProps = {
  clash: Clash
  /** The name of the destination. */
  folder: string
  verb: PlacingVerb
  /** The number of questions left, including this one. */
  remaining: number
  onAnswer: (answer: ClashAnswer, toAll: boolean) => void
  onStop: () => void
}

/** Asks what to do with a file whose name is taken. Must be inside an alert dialog, and needs a new `key` for each question. */
export function ClashDialog({ clash, folder, onAnswer, onStop, remaining, verb }: ClashDialogProps) {
  const [toAll, setToAll] = useState(false)
  const id = useId()
  const answer = (chosen: ClashAnswer) => () => onAnswer(chosen, toAll)
  const { name, replaceable } = clash
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>
          {clash.with.by === 'entry' ? `“${name}” is already in “${folder}”` : `Several of these are named “${name}”`}
        </AlertDialogTitle>
        <AlertDialogDescription>{descriptionOf(clash, verb)}</AlertDialogDescription>
      </AlertDialogHeader>
      {remaining > 1 && (
        <label className="flex items-center gap-2 justify-self-start text-sm" htmlFor={id}>
          <Checkbox checked={toAll} id={id} onCheckedChange={(checked) => setToAll(checked === true)} />
          Apply to all {remaining}
        </label>
      )}
      <AlertDialogFooter>
        <Button className="@[40rem]:mr-auto" onClick={onStop} variant="outline">
          {verb === 'copying' ? 'Stop copying' : 'Stop moving'}
        </Button>
        <Button onClick={answer('skip')} variant="outline">
          Skip
        </Button>
        {replaceable && (
          <Button onClick={answer('replace')} variant="outline">
            Replace
          </Button>
        )}
        <Button onClick={answer('keep-both')} ref={focusOnArrival} variant="brand">
          Keep both
        </Button>
      </AlertDialogFooter>
    </>
  )
}

/** Focuses the harmless answer, for every question and not only the first. */
function focusOnArrival(button: HTMLButtonElement | null) {
  button?.focus()
}

function descriptionOf({ replaceable, with: holder }: Clash, verb: PlacingVerb): string {
  if (!replaceable) return `If you keep both, the one you’re ${verb} gets a number.`
  const { trash } = osConventions()
  return holder.kind === 'folder'
    ? `If you replace it, the existing folder goes to the ${trash} with everything in it.`
    : `If you replace it, the existing one goes to the ${trash}.`
}
