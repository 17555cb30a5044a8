/*
 * Reads and builds mail links. `mailtoAddress` takes the address out of a plain `mailto:` link;
 * `MailLink` draws an address as a chip on top of `EmailLink`, which writes the link and copies
 * the address when clicked.
 */
import { Mail } from 'lucide-react'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'
import { showError, toast } from '../ui/toast/index.ts'
import { ChipBody, INLINE_CHIP_CLASS_NAME, INLINE_CHIP_ICON_CLASS_NAME } from './chip.tsx'
import { ExternalLink } from './external-link.tsx'

/** The address that a link writes to, when it writes to one and says nothing more. */
export function mailtoAddress(href: string): string | undefined {
  // A second address after a comma or a `?subject=` fails the match, so the answer is undefined.
  const written = /^mailto:([^?#,\s]+@[^?#,\s]+)$/i.exec(href)?.[1]
  try {
    return written && decodeURIComponent(written)
  } catch {
    return written
  }
}

type EmailLinkProps = Omit<ComponentProps<typeof ExternalLink>, 'href' | 'addReferral'> & { email: string; subject?: string; body?: string }

/** Opens a new message, and puts the address on the clipboard for those who write elsewhere. */
export function EmailLink({ body, email, onClick, subject, ...props }: EmailLinkProps) {
  // Empty values drop out: subject `Hi you` without a body gives only `subject=Hi%20you`.
  const parameters = Object.entries({ subject, body }).flatMap(([key, value]) => (value ? [`${key}=${encodeURIComponent(value)}`] : []))
  const copy = (event: MouseEvent<HTMLAnchorElement>) => {
    navigator.clipboard.writeText(email).then(
      () => toast.success(`Copied ${email} to clipboard`),
      (cause: unknown) => showError('Couldn’t copy the address', { cause }),
    )
    // Runs without waiting for the clipboard.
    onClick?.(event)
  }
  return (
    <ExternalLink
      {...props}
      addReferral={false}
      href={`mailto:${email}${parameters.length ? `?${parameters.join('&')}` : ''}`}
      onClick={copy}
    />
  )
}

export const MailLink = ({ address, children, className }: { address: string; children?: ReactNode; className?: string }) => (
  <EmailLink className={cn(INLINE_CHIP_CLASS_NAME, className)} email={address} title={address}>
    <ChipBody icon={<Mail absoluteStrokeWidth className={INLINE_CHIP_ICON_CLASS_NAME} strokeWidth={1.5} />}>{children}</ChipBody>
  </EmailLink>
)
