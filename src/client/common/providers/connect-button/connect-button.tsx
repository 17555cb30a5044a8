import type { ConnectOutcome, ConnectProvider, ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useState, type ReactNode } from 'react'
import { useChatGPTConnect, useClaudeConnect, useGrokConnect, useTesselwickConnect, type ClaudeConnectFlow } from '../connect-hooks.ts'
import type { StartableFlow } from '../use-connect-flow.ts'
import { CONNECT_NAMES } from '../connect-providers.ts'
import { claudeWaitingLine, connectLine } from '../connect-words.ts'
import { BrowserHandoffButton } from '../../links/browser-handoff-button.tsx'
import type { ButtonProps } from '../../../kit/ui/button.tsx'
import { ClaudeSignInCode } from './claude-sign-in-code.tsx'
import { ConnectIcon } from './connect-icon.tsx'
import { CHATGPT_WAITING_LINE, grokWaitingLine, TESSELWICK_WAITING_LINE } from './waiting-line.tsx'

type LookProps = Pick<ButtonProps, 'className' | 'variant'> & {
  /** Called with the result of each attempt. */
  onResult?: (result: ConnectResult) => void
  /** Called when the app starts and stops waiting for the person to finish in the browser. */
  onWaitingChange?: (waiting: boolean) => void
}

/** The "Continue with …" button, which connects an account. The text below it says where to continue, and how it ended. */
export function ConnectButton({ provider, ...look }: LookProps & { provider: ConnectProvider }) {
  const Member = MEMBERS[provider]
  return <Member {...look} />
}

const ChatGPTConnectButton = (look: LookProps) => (
  <FlowButton {...look} flow={useChatGPTConnect()} provider="chatgpt" waitingLine={CHATGPT_WAITING_LINE} />
)

function ClaudeConnectButton(look: LookProps) {
  const flow = useClaudeConnect()
  return (
    <FlowButton {...look} flow={flow} provider="claude" waitingLine={claudeWaitingLine(flow.status)}>
      {takesClaudeCode(flow) && <ClaudeSignInCode link={flow.status?.signInLink} />}
    </FlowButton>
  )
}

function GrokConnectButton(look: LookProps) {
  const flow = useGrokConnect()
  return <FlowButton {...look} flow={flow} provider="grok" waitingLine={grokWaitingLine(flow.userCode)} />
}

const TesselwickConnectButton = (look: LookProps) => (
  <FlowButton {...look} flow={useTesselwickConnect()} provider="tesselwick" waitingLine={TESSELWICK_WAITING_LINE} />
)

const MEMBERS = {
  chatgpt: ChatGPTConnectButton,
  claude: ClaudeConnectButton,
  grok: GrokConnectButton,
  tesselwick: TesselwickConnectButton,
}

/** Whether the person can sign in to Claude on another device and enter the code here. */
export const takesClaudeCode = ({ phase, status }: ClaudeConnectFlow): boolean => phase === 'signing-in' && status?.signingIn === true

type FlowButtonProps = LookProps & { children?: ReactNode; flow: StartableFlow; provider: ConnectProvider; waitingLine: ReactNode }

function FlowButton({ children, flow, onResult, onWaitingChange, provider, waitingLine, ...look }: FlowButtonProps) {
  const [outcome, setOutcome] = useState<ConnectOutcome>()
  const start = async () => {
    setOutcome(undefined)
    onWaitingChange?.(true)
    const result = await flow.start()
    if (!result) return
    setOutcome(result.outcome)
    onWaitingChange?.(false)
    onResult?.(result)
  }
  const line = flow.waiting ? waitingLine : outcome && connectLine(outcome, provider)
  return (
    <div className="grid w-full justify-items-center gap-2">
      <BrowserHandoffButton
        {...look}
        icon={<ConnectIcon className="size-4" provider={provider} />}
        onCancel={flow.cancel}
        onStart={() => void start()}
        waiting={flow.waiting}
      >
        Continue with {provider === 'tesselwick' ? 'Google' : CONNECT_NAMES[provider]}
      </BrowserHandoffButton>
      {/* Keeps its height when it is empty, so that nothing below moves. */}
      <p className="min-h-4 text-center text-xs text-balance text-muted-foreground" role="status">
        {line}
      </p>
      {children}
    </div>
  )
}
