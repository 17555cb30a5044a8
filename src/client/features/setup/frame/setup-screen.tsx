/*
 * Maps the current setup step to its page and hands that page callbacks already bound to the step.
 * The caller decides which step is shown: a page only reports that the person continues, goes back
 * or finishes, and the next step arrives as a new prop. The page switch around it handles the
 * change from one page to the next.
 */
import { SETUP_STEPS, type SetupFacts, type SetupStep } from '@tesselwick/shared/setup.ts'
import type { ReactNode } from 'react'
import { late } from '../../../kit/ui/late.tsx'
import { FolderStep } from '../steps/folder/folder-step.tsx'
import { WelcomeBackStep } from '../steps/welcome-back-step.tsx'
import { LookStep } from '../steps/look-step.tsx'
import { SetupPageSwitch } from './page-switch.tsx'

export type SetupScreenProps = {
  step: SetupStep
  /** Set if this is a new step, shown to somebody who has already finished setup. */
  isNewStepOnly: boolean
  backTo: SetupStep | null
  facts: SetupFacts
  answer: (step: SetupStep) => void
  back: (step: SetupStep) => void
  finish: () => void
  /** Keeps the step on screen while facts change under it. */
  hold: () => void
}

export type SetupStepProps = Pick<SetupScreenProps, 'facts' | 'hold' | 'isNewStepOnly'> & {
  onContinue: () => void
  /** Undefined if there is no previous page. */
  onBack?: () => void
  onFinish: () => void
}

/**
 * These four come in through dynamic imports, so their modules stay apart from the pages imported
 * at the top.
 */
const ChooseAIStep = late(async () => (await import('../steps/choose-ai/choose-ai-step.tsx')).ChooseAIStep)
const SetupModelStep = late(async () => (await import('../steps/model/setup-model-step.tsx')).SetupModelStep)
const NotificationsStep = late(async () => (await import('../steps/notifications/notifications-page.tsx')).NotificationsStep)
const FreeAccountStep = late(async () => (await import('../steps/free-account/free-account-step.tsx')).FreeAccountStep)

/**
 * The Record type makes a step without a page a type error.
 */
const PAGES: Record<SetupStep, (props: SetupStepProps) => ReactNode> = {
  'welcome-back': WelcomeBackStep,
  folder: FolderStep,
  ai: ChooseAIStep,
  model: SetupModelStep,
  notifications: NotificationsStep,
  account: FreeAccountStep,
  look: LookStep,
}

export function SetupScreen({ answer, back, backTo, facts, finish, hold, isNewStepOnly, step }: SetupScreenProps) {
  const Page = PAGES[step]
  // The position in SETUP_STEPS gives the direction: a lower index than the last page's moves
  // backward, a higher one forward. No picture is passed, so a change never counts as 'still'.
  return (
    <SetupPageSwitch depth={SETUP_STEPS.indexOf(step)} page={step}>
      <Page
        facts={facts}
        hold={hold}
        isNewStepOnly={isNewStepOnly}
        onBack={backTo ? () => back(step) : undefined}
        onContinue={() => answer(step)}
        onFinish={finish}
      />
    </SetupPageSwitch>
  )
}
