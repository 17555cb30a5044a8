import { BrandMark } from '../../../kit/ui/brand-mark.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import type { SetupStepProps } from '../frame/setup-screen.tsx'
import { SetupPage } from '../setup-page.tsx'

/** For people who have used the workspace with an earlier test build. */
export const WelcomeBackStep = ({ onContinue }: Pick<SetupStepProps, 'onContinue'>) => (
  <SetupPage
    hero={<BrandMark size={96} />}
    subtitle="Thanks for testing it. Your chats and files are right where you left them."
    title="Welcome to the new Tesselwick"
  >
    <Button className="self-center px-4.5" data-way-on onClick={onContinue} type="button" variant="brand">
      Get started
    </Button>
  </SetupPage>
)
