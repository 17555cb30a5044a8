import type { ReactNode } from 'react'
import { ExternalLink } from '../../../common/links/external-link.tsx'
import { Label } from '../../../kit/ui/label.tsx'

type LabeledFieldProps = { children: ReactNode; description?: ReactNode; htmlFor: string; label: ReactNode }

/** A control below its label and an optional line of help. */
export const LabeledField = ({ children, description, htmlFor, label }: LabeledFieldProps) => (
  <div className="grid gap-1.5">
    <Label htmlFor={htmlFor}>{label}</Label>
    {description && <p className="-mt-1 text-xs text-muted-foreground">{description}</p>}
    {children}
  </div>
)

const LINK = 'text-soft-foreground underline underline-offset-2 hover:text-foreground'

/** Links to the page where a provider's keys are created, and to the provider's site. */
export const ProviderLinks = ({ keyURL, name, url }: { keyURL?: string; name: string; url: string }) => (
  <p className="text-xs text-muted-foreground">
    {keyURL ? (
      <>
        <ExternalLink className={LINK} href={keyURL}>
          Get an API key
        </ExternalLink>{' '}
        or{' '}
        <ExternalLink className={LINK} href={url}>
          learn more
        </ExternalLink>
      </>
    ) : (
      <ExternalLink className={LINK} href={url}>
        Learn more
      </ExternalLink>
    )}{' '}
    about {name}.
  </p>
)
