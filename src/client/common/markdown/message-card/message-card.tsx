/*
 * Draws a drafted message as a card with its recipients, subject and body, each of which can be
 * copied. MessageFence parses the fence's text and MessageCard lays it out, leaving out the parts
 * that are empty. When the reply is complete and "To" has an address, mailOf supplies what
 * OpenInMailApp puts in its link. Recipient and mailOf share the ADDRESS pattern, so what can be
 * copied in "To" is also what the mail is addressed to.
 */
import { Mail } from 'lucide-react'
import { useContext, useMemo, useState, type ReactNode } from 'react'
import { parseMessage, type Message } from '@tesselwick/shared/reply-fences/message.ts'
import { plainMessage } from '@tesselwick/shared/strip-markdown.ts'
import { useTimedFlag } from '../../../kit/hooks/use-timed-flag.ts'
import { CopyButton } from '../../../kit/ui/copy-button.tsx'
import { LinkServicesContext } from '../../links/link-services.ts'
import { EmailLink } from '../../links/mail-link.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import { MarkdownChatContext } from '../contexts.ts'
import { ADDRESS, mailOf } from './mail-of.ts'

/** A message that the agent drafted, drawn as it will be sent. It grows while the reply arrives. */
export function MessageFence({ code }: { code: string }) {
  const { isStreaming } = useContext(MarkdownChatContext)
  const message = useMemo(() => parseMessage(code), [code])
  return <MessageCard isStreaming={isStreaming} message={message} />
}

const HEADERS = [
  ['to', 'To'],
  ['cc', 'Cc'],
  ['bcc', 'Bcc'],
  ['from', 'From'],
] as const

export function MessageCard({ isStreaming = false, message }: { isStreaming?: boolean; message: Message }) {
  const { subject } = message
  // The same text is shown, copied and sent.
  const body = useMemo(() => plainMessage(message.body), [message.body])
  // Not offered while streaming, because an address or the body may be only half there.
  const mail = isStreaming ? undefined : mailOf(message, body)
  return (
    <div className="markdown-message" data-slot="message-card">
      <dl>
        {HEADERS.map(
          ([field, label]) =>
            message[field] && (
              <div key={field}>
                <dt>{label}</dt>
                <dd>
                  <Recipient to={message[field]} />
                </dd>
              </div>
            ),
        )}
      </dl>
      {subject && (
        <CopyablePart label="Copy subject" value={subject}>
          <p className="font-semibold">{subject}</p>
        </CopyablePart>
      )}
      {body && (
        <CopyablePart label="Copy message" value={body}>
          <div className="wrap-anywhere whitespace-pre-wrap">{body}</div>
        </CopyablePart>
      )}
      {mail && (
        <div className="flex justify-end border-t border-border px-3 py-2">
          <OpenInMailApp {...mail} />
        </div>
      )}
    </div>
  )
}

/** A button that opens the message in this computer's mail program. It names the program if that is known. */
function OpenInMailApp(mail: NonNullable<ReturnType<typeof mailOf>>) {
  // The default is a hook as well, so that one is called on every render. What the context
  // supplies must follow the rules of hooks, and not change to one with other hooks inside while
  // the button is mounted.
  const { useMailApp = useNoMailApp } = useContext(LinkServicesContext)
  const app = useMailApp()
  return (
    <Button asChild size="sm">
      <EmailLink {...mail}>
        <AppIcon fallback={<Mail absoluteStrokeWidth size={16} strokeWidth={1.5} />} target={app ?? {}} />
        Open in {app?.name ?? 'your mail app'}
      </EmailLink>
    </Button>
  )
}
const useNoMailApp = () => undefined

function AppIcon({ fallback, target }: { fallback: ReactNode; target: { iconUrl?: string | null } }) {
  const box = 'grid size-4 shrink-0 place-items-center'
  return target.iconUrl ? <img alt="" className={box} src={target.iconUrl} /> : <span className={box}>{fallback}</span>
}

/** The recipients as written. Addresses can be copied, names can't. */
function Recipient({ to }: { to: string }) {
  const names = to.split(ADDRESS)
  const addresses = to.match(ADDRESS) ?? []
  return names.map((name, index) => (
    <span key={index}>
      {name}
      {addresses[index] && <CopyableAddress address={addresses[index]} />}
    </span>
  ))
}

function CopyableAddress({ address }: { address: string }) {
  const { active, trigger } = useTimedFlag()
  const [isOpen, setOpen] = useState(false)
  const [wasActive, setWasActive] = useState(active)
  // Compares with the previous render, to notice when the flag runs out. The tooltip closes then,
  // as otherwise it would go back to "Copy address" while still open. When the flag starts, the
  // change is only recorded.
  if (wasActive !== active) {
    setWasActive(active)
    if (wasActive) setOpen(false)
  }
  // After an error, the tooltip must not say "Copied".
  const copy = () => void navigator.clipboard.writeText(address).then(trigger, () => {})
  // The flag alone keeps the tooltip open, so "Copied" stays readable after the pointer has left.
  return (
    <Tooltip onOpenChange={setOpen} open={isOpen || active}>
      <TooltipTrigger asChild closeOnClick={false}>
        <button className="text-foreground underline decoration-dotted underline-offset-2" onClick={copy} type="button">
          {address}
        </button>
      </TooltipTrigger>
      <TooltipContent>{active ? 'Copied' : 'Copy address'}</TooltipContent>
    </Tooltip>
  )
}

/** A part of a message, with a copy button that appears under the pointer. */
const CopyablePart = ({ children, label, value }: { children: ReactNode; label: string; value: string }) => (
  <div className="group/part relative px-4 py-1.5 last:pb-3.5">
    {children}
    <CopyButton
      className="absolute top-1 right-2 bg-card opacity-0 group-hover/part:opacity-100 focus-visible:opacity-100"
      iconSize={13}
      label={label}
      onCopy={() => navigator.clipboard.writeText(value)}
      size="icon-sm"
    />
  </div>
)
