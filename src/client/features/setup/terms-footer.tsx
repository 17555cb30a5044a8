import { cn } from '../../kit/tools/cn.ts'
import { ExternalLink } from '../../common/links/external-link.tsx'
import { usePlatform } from '../../common/providers/use-platform.ts'

const LINK = 'underline underline-offset-2 hover:text-foreground'

/** The terms that the person agrees to by continuing. Renders nothing in a build without a website. */
export function TermsFooter({ className }: { className?: string }) {
  const { website } = usePlatform()
  if (!website) return null
  return (
    <p className={cn('text-center text-xs text-balance text-muted-foreground', className)}>
      By continuing, you agree to the{' '}
      <ExternalLink className={LINK} href={`${website}/terms`}>
        Terms of Service
      </ExternalLink>{' '}
      and{' '}
      <ExternalLink className={LINK} href={`${website}/privacy`}>
        Privacy Policy
      </ExternalLink>
      .
    </p>
  )
}
