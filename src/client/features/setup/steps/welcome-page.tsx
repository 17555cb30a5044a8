import { Button } from '../../../kit/ui/button.tsx'
import { WelcomeBurst } from '../pieces/welcome-burst.tsx'
import { SetupPage } from '../setup-page.tsx'
import { TermsFooter } from '../terms-footer.tsx'

/** The very first page of the app. */
export const WelcomePage = ({ onStart }: { onStart: () => void }) => (
  <SetupPage
    align="center"
    footer={
      <div className="flex h-21 items-start justify-center px-6">
        <TermsFooter />
      </div>
    }
    hero={<WelcomeBurst />}
    subtitle="Tesselwick is a desktop app for doing your best work with AI. It works in your files and its own browser, and connects with all your favorite apps."
    title="Welcome to Tesselwick"
  >
    <Button className="self-center px-4.5" data-way-on onClick={onStart} type="button" variant="brand">
      Get started
    </Button>
  </SetupPage>
)
