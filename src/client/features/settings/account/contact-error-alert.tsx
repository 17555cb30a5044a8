/*
 * Draws an alert from the caller's title and text, with a retry button and a support link that
 * appear only when they have something to lead to.
 */
import type { ReactNode } from 'react'
import { usePlatform } from '../../../common/providers/use-platform.ts'
import { openExternalLink } from '../../../common/files/open/open-outside.ts'
import { Alert, AlertDescription, AlertTitle } from '../../../kit/ui/alert.tsx'
import { Button } from '../../../kit/ui/button.tsx'

/**
 * Without `onRetry`, the "Try again" button is left out. The alert doesn't track whether a retry
 * is running.
 */
type ContactErrorAlertProps = { children: ReactNode; className?: string; onRetry?: () => void; title: string }

/** Says that a part of the platform can't be reached. If there is a website, links to its support. */
export function ContactErrorAlert({ children, className, onRetry, title }: ContactErrorAlertProps) {
  // The contact address is built by adding `/contact` to this value, so it should come without a
  // slash at the end.
  const { website } = usePlatform()
  return (
    <Alert className={className} variant="destructive">
      <div className="min-w-0 flex-[1_1_12rem]">
        <AlertTitle>{title}</AlertTitle>
        <AlertDescription>{children}</AlertDescription>
        {website && (
          <p className="text-soft-foreground">
            Need help?{' '}
            <button
              className="underline underline-offset-2 hover:text-foreground"
              onClick={() => openExternalLink(`${website}/contact`)}
              type="button"
            >
              Contact us
            </button>
          </p>
        )}
      </div>
      {onRetry && (
        <Button onClick={onRetry} size="sm" type="button" variant="outline">
          Try again
        </Button>
      )}
    </Alert>
  )
}
