import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { Globe, Mic, Sparkles, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { ConnectButton } from '../../../common/providers/connect-button/connect-button.tsx'
import { TesselwickGlyph } from '../../../kit/ui/glyph-button.tsx'

type FreeAccountPageProps = {
  /** The feature of the account that the person wanted, such as "Dictation". Listed first. */
  calledOut?: string
  /** `dialog` uses the layout for a dialog instead of a whole window. */
  fit?: 'dialog'
  footer: ReactNode
  onSignedIn: (result: ConnectResult) => void
  /** Called when the app starts and stops waiting for the person to finish in the browser. */
  onWaitingChange?: (waiting: boolean) => void
  /** The subscription that the person already uses. */
  planName?: string
}

const BROUGHT: { icon: LucideIcon; line: string; name: string }[] = [
  { icon: Mic, line: 'Speak instead of typing', name: 'Dictation' },
  { icon: Globe, line: 'Answers from today’s pages, whichever model you use', name: 'Web search' },
  { icon: Sparkles, line: 'Try models that your own plans and keys don’t have', name: 'More models' },
]

/** Offers the free Tesselwick account, with what it adds and a button to sign in. */
export function FreeAccountPage({ calledOut, fit, footer, onSignedIn, onWaitingChange, planName }: FreeAccountPageProps) {
  const brought = BROUGHT.toSorted((one, other) => Number(other.name === calledOut) - Number(one.name === calledOut))
  // On setup's own pages this is the top heading. A dialog is already within another page.
  const Title = fit === 'dialog' ? 'h2' : 'h1'
  return (
    <div className={cn('grid justify-items-center gap-5', fit !== 'dialog' && 'mx-auto w-full max-w-[35rem] py-6')}>
      <TesselwickGlyph className="text-brand-ink" size={44} />
      <div className="grid gap-1 text-center">
        <Title className={cn('font-semibold text-balance', fit === 'dialog' ? 'text-lg' : 'text-xl')}>
          {calledOut ? `${calledOut} comes with a free account` : 'Add a free Tesselwick account'}
        </Title>
        <p className="text-base text-balance text-muted-foreground">
          {planName ? `Your chats keep using your ${planName} plan. The account adds to it.` : 'Your chats keep using your own models.'}
        </p>
      </div>
      <ul className="w-full divide-y divide-border rounded-xl inset-ring inset-ring-border">
        {brought.map(({ icon: Icon, line, name }) => (
          <li className="flex items-center gap-3 px-3.5 py-2.5" key={name}>
            <Icon className={cn('shrink-0', name === calledOut ? 'text-brand-ink' : 'text-muted-foreground')} size={20} />
            <div>
              <p className="font-medium">{name}</p>
              <p className="text-xs text-muted-foreground">{line}</p>
            </div>
          </li>
        ))}
      </ul>
      <ConnectButton
        onResult={(result) => result.outcome.kind === 'ready' && onSignedIn(result)}
        onWaitingChange={onWaitingChange}
        provider="tesselwick"
        variant="outline"
      />
      {footer}
    </div>
  )
}
