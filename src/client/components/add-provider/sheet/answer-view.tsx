import type { ConnectOutcome, ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { connectPageCopy } from '../../../lib/provider-connect/connect-words.ts'
import { Button } from '../../ui/button.tsx'
import { AnswerMark } from './marks.tsx'
import { SheetFrame, SheetHead } from './sheet-frame.tsx'

type AnswerViewProps = {
  onBack: () => void
  /** Goes on with an account that is connected, and can't answer yet. */
  onContinue?: () => void
  onRetry: () => void
  outcome: ConnectOutcome
  provider: ConnectProvider
}

/** Why an account was not connected, and the ways on: once more or with it as it is, or another one. */
export const AnswerView = ({ onBack, onContinue, onRetry, outcome, provider }: AnswerViewProps) => (
  <SheetFrame
    footer={
      <>
        <Button onClick={onBack} type="button" variant="outline">
          Choose another way
        </Button>
        <Button onClick={onContinue ?? onRetry} type="button" variant="brand">
          {onContinue ? 'Keep going' : 'Try again'}
        </Button>
      </>
    }
  >
    <SheetHead mark={<AnswerMark outcome={outcome} provider={provider} />} {...(connectPageCopy(outcome, provider) ?? { title: '' })} />
  </SheetFrame>
)
