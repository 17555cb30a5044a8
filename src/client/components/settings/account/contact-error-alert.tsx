/*
 * Shows a failure to reach the platform, with up to two ways onward: a link to the contact page
 * and a retry. Each appears only if there is something behind it, so the alert also works with
 * just a title and text. The caller decides what a retry does.
 */
import type { ReactNode } from 'react'
import { usePlatform } from '../../../hooks/provider-connect/use-platform.ts'
import { openExternalLink } from '../../../hooks/open-files/open-outside.ts'
import { Alert, AlertDescription, AlertTitle } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'

/**
 * Leaving out `onRetry` removes the button altogether.
 */
type ContactErrorAlertProps = { children: ReactNode; className?: string; onRetry?: () => void; title: string }

/** Something of the platform's that can't be reached, with the way to the people behind it where there is a website. */
export function ContactErrorAlert({ children, className, onRetry, title }: ContactErrorAlertProps) {
  // The contact address is made by adding `/contact` to this, so it is expected without a slash at
  // its end. With no website the whole help line goes.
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
          Retry
        </Button>
      )}
    </Alert>
  )
}
