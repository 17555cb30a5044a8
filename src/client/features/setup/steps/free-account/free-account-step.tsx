import { useState } from 'react'
import { CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { FreeAccountPage } from '../../free-account/free-account-page.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { lastConnection } from '../choose-ai/last-connection.ts'

/** Offers the app's own account to people who have connected their own AI. */
export function FreeAccountStep({ hold, onBack, onContinue }: Pick<SetupStepProps, 'hold' | 'onBack' | 'onContinue'>) {
  const [connection] = useState(lastConnection.current)
  return (
    <>
      <main className="flex min-h-0 flex-1 flex-col overflow-y-auto px-6">
        <div className="my-auto">
          <FreeAccountPage
            footer={null}
            // Signing in changes the facts that decide whether this step is shown.
            onSignedIn={onContinue}
            onWaitingChange={(isWaiting) => isWaiting && hold()}
            planName={connection?.kind === 'sign-in' ? CONNECT_NAMES[connection.provider] : undefined}
          />
        </div>
      </main>
      <footer data-setup-footer>
        <SetupFooter next="none" onBack={onBack} skip={{ label: 'Not now', onClick: onContinue }} />
      </footer>
    </>
  )
}
