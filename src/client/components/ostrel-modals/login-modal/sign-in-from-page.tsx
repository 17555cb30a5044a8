import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AddProviderSheet } from '../../add-provider/sheet/add-provider-sheet.tsx'
import { FreeAccountPage } from '../../setup/free-account/free-account-page.tsx'
import { Button } from '../../ui/button.tsx'
import { TesselwickLogInPage } from './tesselwick-log-in-page.tsx'

type SignInFromPageProps = {
  /** The person wanted something that the free account brings. */
  freeAccount: boolean
  /** Only the app's own account will do. */
  tesselwickOnly: boolean
  /** Something is connected, though the person is not through yet. */
  onConnected: () => void
  onDismiss: () => void
  onFinish: () => void
  onSignedIn: (result: ConnectResult) => void
}

/** The page that fits what the person came for. */
export function SignInFromPage({ freeAccount, onConnected, onDismiss, onFinish, onSignedIn, tesselwickOnly }: SignInFromPageProps) {
  if (freeAccount) {
    return (
      <div className="p-6">
        <FreeAccountPage
          calledOut="Dictation"
          fit="dialog"
          footer={
            <Button onClick={onDismiss} type="button" variant="ghost">
              Not now
            </Button>
          }
          onSignedIn={onSignedIn}
        />
      </div>
    )
  }
  if (tesselwickOnly) {
    return (
      <div className="p-6">
        <TesselwickLogInPage onSignedIn={onSignedIn} />
      </div>
    )
  }
  return <AddProviderSheet onComplete={onFinish} onConnected={onConnected} onDone={onDismiss} onTesselwickSignedIn={onSignedIn} />
}
