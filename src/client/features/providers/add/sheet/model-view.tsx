/*
 * Shows the model list with two ways out: Skip calls `onDone` directly, while the other button
 * hands `onDone` to `save`. The hook's `choice` object is shared by the list and the buttons, so
 * what is picked in the list is what gets saved.
 */
import type { NewConnection } from '../../../../common/providers/connect-providers.ts'
import { MainModelList } from '../../../../common/models/main-model/main-model-list.tsx'
import { MAIN_MODEL_TITLE, useMainModelChoice } from '../../../../common/models/main-model/use-main-model-choice.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { SheetFrame, SheetHead } from './sheet-frame.tsx'

type ModelViewProps = { connection?: NewConnection; onDone: () => void }

/** Asks for the model of new chats, right after something was connected. Skipping it changes nothing. */
export function ModelView({ connection, onDone }: ModelViewProps) {
  // Called once here and passed down. A second call inside the list could keep a separate
  // selection that the button wouldn't save.
  const choice = useMainModelChoice(connection)
  const { doneLabel, isLoading, isSaving, save, subtitle } = choice
  return (
    <SheetFrame
      footer={
        <>
          <Button onClick={onDone} type="button" variant="ghost">
            Skip
          </Button>
          <Button disabled={isLoading || isSaving} onClick={() => void save(onDone)} type="button" variant="brand">
            {isSaving && <Spinner className="size-3.5" delay={0} />}
            {doneLabel('Done')}
          </Button>
        </>
      }
    >
      <SheetHead subtitle={subtitle} title={MAIN_MODEL_TITLE} />
      <MainModelList choice={choice} />
    </SheetFrame>
  )
}
