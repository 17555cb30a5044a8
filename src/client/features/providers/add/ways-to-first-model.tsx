import { Plug } from 'lucide-react'
import { showConnectToast } from '../../../common/providers/connect-button/show-connect-toast.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { AddProviderSheet } from './sheet/add-provider-sheet.tsx'
import { WordsWithCommands } from './words-with-commands.tsx'

type WaysToFirstModelProps = {
  isAsking: boolean
  /** Tries the keyring again. */
  onAskAgain: () => void
  onWaitingChange: (waiting: boolean) => void
  /** Why saved keys can't be read, if they can't. */
  whyLocked?: string
}

/** Takes the place of a new chat while there is no model to talk to. */
export const WaysToFirstModel = ({ isAsking, onAskAgain, onWaitingChange, whyLocked }: WaysToFirstModelProps) => (
  <AddProviderSheet
    head={
      <div className="grid justify-items-center gap-3 text-center">
        <div className="grid size-11 place-items-center rounded-xl bg-card text-muted-foreground shadow-md-soft inset-ring inset-ring-border">
          <Plug size={20} />
        </div>
        {whyLocked ? (
          <>
            <div className="text-base text-pretty text-muted-foreground" role="alert">
              <WordsWithCommands text={whyLocked} />
            </div>
            <WorkingButton isWorking={isAsking} onClick={onAskAgain} variant="outline">
              {isAsking && <Spinner className="size-3.5" delay={0} />}
              Try again
            </WorkingButton>
          </>
        ) : (
          <p className="text-base text-balance text-muted-foreground">Tesselwick needs an AI model. Connect one to start.</p>
        )}
      </div>
    }
    isShort
    // The new chat comes by itself once there is a model.
    onComplete={() => {}}
    onTesselwickSignedIn={(result) => showConnectToast(result, 'tesselwick')}
    onWaitingChange={onWaitingChange}
  />
)
