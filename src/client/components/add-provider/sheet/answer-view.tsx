import type { ConnectOutcome, ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { connectPageCopy } from '../../../lib/provider-connect/connect-words.ts'
import { Button } from '../../ui/button.tsx'
import { AnswerMark } from './marks.tsx'
import { SheetFrame, SheetHead } from './sheet-frame.tsx'

type AnswerViewProps = { onBack: () => void; onRetry: () => void; outcome: ConnectOutcome; provider: ConnectProvider }

/** Why an account was not connected, and both ways on: once more, or another one. */
export const AnswerView = ({ onBack, onRetry, outcome, provider }: AnswerViewProps) => (
  <SheetFrame
    footer={
      <>
        <Button onClick={onBack} type="button" variant="outline">
          Choose another way
        </Button>
        <Button onClick={onRetry} type="button" variant="brand">
          Try again
        </Button>
      </>
    }
  >
    <SheetHead mark={<AnswerMark outcome={outcome} provider={provider} />} {...(connectPageCopy(outcome, provider) ?? { title: '' })} />
  </SheetFrame>
)
