import { Mail } from 'lucide-react'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { showError, toast } from '../../kit/ui/toast/index.ts'
import { ChipBody, INLINE_CHIP_CLASS_NAME, INLINE_CHIP_ICON_CLASS_NAME } from './chip.tsx'
import { ExternalLink } from './external-link.tsx'

/** The address of a link that only starts a mail to one address. Undefined for any other link. */
export function mailtoAddress(href: string): string | undefined {
  const written = /^mailto:([^?#,\s]+@[^?#,\s]+)$/i.exec(href)?.[1]
  try {
    return written && decodeURIComponent(written)
  } catch {
    return written
  }
}

type MailParts = { subject?: string; body?: string; cc?: string; bcc?: string }
type EmailLinkProps = Omit<ComponentProps<typeof ExternalLink>, 'href' | 'addReferral'> & MailParts & { email: string }

/** A `mailto:` address that starts a new message with the given fields. */
export function mailtoHref(email: string, { bcc, body, cc, subject }: MailParts = {}): string {
  const parameters = Object.entries({ subject, body, cc, bcc }).flatMap(([key, value]) =>
    value ? [`${key}=${encodeURIComponent(value)}`] : [],
  )
  return `mailto:${email}${parameters.length ? `?${parameters.join('&')}` : ''}`
}

/** Opens a new message, and also copies the address for people who write their mail elsewhere. */
export function EmailLink({ bcc, body, cc, email, onClick, subject, ...props }: EmailLinkProps) {
  const copy = (event: MouseEvent<HTMLAnchorElement>) => {
    navigator.clipboard.writeText(email).then(
      () => toast.success(`Copied ${email} to clipboard`),
      (cause: unknown) => showError('Couldn’t copy the address', { cause }),
    )
    onClick?.(event)
  }
  return <ExternalLink {...props} addReferral={false} href={mailtoHref(email, { subject, body, cc, bcc })} onClick={copy} />
}

export const MailLink = ({ address, children, className }: { address: string; children?: ReactNode; className?: string }) => (
  <EmailLink className={cn(INLINE_CHIP_CLASS_NAME, className)} email={address} title={address}>
    <ChipBody icon={<Mail absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>{children}</ChipBody>
  </EmailLink>
)
