/*
 * Covers the wait for an account's sign-in: a full view for the checking phase, and the line of
 * text that tells what is awaited. The sheet computes that line with `waitingLineFor` and passes
 * it to the view, and the rows of choices use the same function while they wait.
 */
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { ReactNode } from 'react'
import type { ConnectFlows } from '../../../../common/providers/use-connect-flows.ts'
import { CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { claudeWaitingLine, waitingPageCopy } from '../../../../common/providers/connect-words.ts'
import {
  CHATGPT_WAITING_LINE,
  grokWaitingLine,
  TESSELWICK_WAITING_LINE,
} from '../../../../common/providers/connect-button/waiting-line.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { ProviderTile } from './marks.tsx'
import { SheetFrame, SheetHead } from './sheet-frame.tsx'

/**
 * `line` is rendered inside a paragraph, as it is in the rows of choices, so it has to be inline
 * content.
 */
type ReturningViewProps = { line: ReactNode; onCancel: () => void; provider: ConnectProvider }

/** Shown after the person is back from the browser, while the account is being checked. */
export function ReturningView({ line, onCancel, provider }: ReturningViewProps) {
  const { subtitle, title } = waitingPageCopy(provider, 'back')
  return (
    <SheetFrame
      footer={
        <Button onClick={onCancel} type="button" variant="outline">
          Cancel
        </Button>
      }
    >
      <SheetHead mark={<ProviderTile provider={provider} />} subtitle={subtitle} title={title} />
      <p className="flex items-center justify-center gap-2 text-muted-foreground" data-waiting-line="" role="status">
        <Spinner className="size-3.5" delay={0} />
        {line}
      </p>
    </SheetFrame>
  )
}

/** Says what an account's sign-in is waiting for. */
export function waitingLineFor(provider: ConnectProvider, flows: ConnectFlows): ReactNode {
  // Tested before the provider, since the browser part is over by then. A Grok flow in this phase
  // gets the “Checking your” line, no longer the one built from its user code.
  if (flows[provider].phase === 'checking') return `Checking your ${CONNECT_NAMES[provider]} plan`
  switch (provider) {
    case 'chatgpt':
      return CHATGPT_WAITING_LINE
    case 'claude':
      return claudeWaitingLine(flows.claude.status)
    case 'grok':
      return grokWaitingLine(flows.grok.userCode)
    case 'tesselwick':
      return TESSELWICK_WAITING_LINE
  }
}
