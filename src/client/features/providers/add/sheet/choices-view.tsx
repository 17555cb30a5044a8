/*
 * Draws one row for each account that can be signed in to here, and a last row for adding a key.
 * It holds no state: what a row shows comes from its entry in `flows`. Starting goes up to the
 * parent through `onConnect`, while cancelling calls the row's own flow directly.
 */
import { PLAN_ACCOUNTS, type ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { KeyRound } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ConnectFlows } from '../../../../common/providers/use-connect-flows.ts'
import { useCanSignInTo } from '../../../../common/providers/use-platform.ts'
import { CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { BrowserHandoffButton } from '../../../../common/links/browser-handoff-button.tsx'
import { takesClaudeCode } from '../../../../common/providers/connect-button/connect-button.tsx'
import { ClaudeSignInCode } from '../../../../common/providers/connect-button/claude-sign-in-code.tsx'
import { ConnectIcon } from '../../../../common/providers/connect-button/connect-icon.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { waitingLineFor } from './returning-view.tsx'

/**
 * Shown while a row is idle. As the record is keyed by `ConnectProvider`, a new provider doesn't
 * compile until it has a line here.
 */
const WHAT_IT_BRINGS: Record<ConnectProvider, string> = {
  chatgpt: 'Use the ChatGPT plan you pay for',
  claude: 'Use the Claude plan you pay for',
  grok: 'Use the Grok plan you pay for',
  tesselwick: 'Sign in with Google',
}

type ConnectChoicesProps = {
  flows: ConnectFlows
  /**
   * Rows don't start their flow themselves, because the sheet first cancels the other sign-ins and
   * then handles the outcome.
   */
  onConnect: (provider: ConnectProvider) => void
  onKey: () => void
}

/** The ways to get models, each with its button. A row that is waiting says what for in its second line. */
export function ConnectChoices({ flows, onConnect, onKey }: ConnectChoicesProps) {
  // Only the Claude row uses this, for the link beside its code field. The status may be unset,
  // and then the link is undefined.
  const { status } = flows.claude
  // The hook runs once per render and returns the test that `filter` applies, so the number of
  // hook calls doesn't depend on the number of providers. The app's own account stays last. If
  // none passes, the empty list is hidden and only the key row remains.
  const providers = ([...PLAN_ACCOUNTS, 'tesselwick'] as const).filter(useCanSignInTo())
  return (
    <div className="grid gap-3">
      <ul className="divide-y divide-border rounded-xl inset-ring inset-ring-border empty:hidden">
        {providers.map((provider) => {
          // `waiting` switches the line, the label and the button together. An idle Claude row
          // says “Use the Claude plan you pay for”; once waiting, it shows the text from
          // `waitingLineFor` and its label begins with “Cancel signing in to”.
          const { cancel, waiting } = flows[provider]
          const name = CONNECT_NAMES[provider]
          return (
            <li className="grid gap-3 px-3.5 py-2.5" key={provider}>
              <Choice
                icon={<ConnectIcon className="size-5 shrink-0" provider={provider} />}
                line={waiting ? waitingLineFor(provider, flows) : WHAT_IT_BRINGS[provider]}
                name={name}
              >
                <BrowserHandoffButton
                  aria-label={waiting ? `Cancel signing in to ${name}` : `Continue with ${provider === 'tesselwick' ? 'Google' : name}`}
                  onCancel={cancel}
                  onStart={() => onConnect(provider)}
                  size="sm"
                  variant="outline"
                  waiting={waiting}
                >
                  Continue
                </BrowserHandoffButton>
              </Choice>
              {provider === 'claude' && takesClaudeCode(flows.claude) && <ClaudeSignInCode link={status?.signInLink} />}
            </li>
          )
        })}
      </ul>
      <KeyRow onAdd={onKey} />
    </div>
  )
}

const KeyRow = ({ onAdd }: { onAdd: () => void }) => (
  <div className="rounded-xl px-3.5 py-2.5 inset-ring inset-ring-border">
    <Choice
      icon={<KeyRound className="shrink-0 text-muted-foreground" size={20} />}
      line="Anthropic, OpenAI and more, or a server on this computer"
      name="An API key"
    >
      <Button onClick={onAdd} size="sm" type="button" variant="outline">
        Add key
      </Button>
    </Choice>
  </div>
)

/**
 * The line has the status role so that screen readers announce it when a sign-in changes its text
 * in place.
 */
const Choice = ({ children, icon, line, name }: { children: ReactNode; icon: ReactNode; line: ReactNode; name: string }) => (
  <div className="flex min-h-9 items-center gap-3">
    {icon}
    <div className="min-w-0 flex-1 text-left">
      <p className="font-medium">{name}</p>
      <p className="text-xs text-muted-foreground" role="status">
        {line}
      </p>
    </div>
    {children}
  </div>
)
