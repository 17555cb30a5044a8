import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { ConnectButton } from '../../connect-button/connect-button.tsx'
import { TermsFooter } from '../../setup/terms-footer.tsx'
import { TesselwickGlyph } from '../../ui/glyph-button.tsx'

/** The log-in to the app's own account, and nothing else. */
export const TesselwickLogInPage = ({ onSignedIn }: { onSignedIn: (result: ConnectResult) => void }) => (
  <div className="grid justify-items-center gap-6">
    <TesselwickGlyph className="text-brand-ink" size={44} />
    <div className="grid gap-1 text-center">
      <h2 className="text-lg font-semibold">Log in to Tesselwick</h2>
      <p className="text-base text-balance text-muted-foreground">
        Continue with Google to log in, or to make an account if you don’t have one yet.
      </p>
    </div>
    <ConnectButton
      className="h-10 px-5"
      onResult={(result) => result.outcome.kind === 'ready' && onSignedIn(result)}
      provider="tesselwick"
      variant="outline"
    />
    <TermsFooter />
  </div>
)
