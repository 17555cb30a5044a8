/*
 * Shows, in place of a list of models, why there are none and what a person can do about it.
 * EmptyMessage lays out the text with an optional detail and buttons; FailedConnection fills it
 * for a connection that failed, with one button to retry and one that opens the settings.
 */
import { useState, type ReactNode } from 'react'
import type { FailedModelList } from '../../../../main/providers/fetch-model.ts'
import { openSettings } from '../../atoms/settings-modal.ts'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'

/** Stands where models would: why there are none, and the way to them. */
export const EmptyMessage = ({ children, detail, text }: { children?: ReactNode; detail?: string; text: string }) => (
  <div className="grid justify-items-center gap-2 px-4 py-3 text-center">
    <p className="text-sm text-muted-foreground">{text}</p>
    {detail && <p className="line-clamp-3 max-w-64 text-xs wrap-anywhere text-soft-foreground select-text">{detail}</p>}
    {children && <div className="flex flex-wrap justify-center gap-2">{children}</div>}
  </div>
)

type FailedConnectionProps = {
  error: FailedModelList
  /** It is the app's own platform. */
  isOurs: boolean
  /**
   * Has to settle in the end: until it does, the retry button stays disabled.
   */
  onRetry: () => Promise<unknown>
}

/** A connection whose models could not be read. */
export function FailedConnection({ error: { config, message, why }, isOurs, onRetry }: FailedConnectionProps) {
  const [isAsking, setAsking] = useState(false)
  const retry = () => {
    setAsking(true)
    // The list around it tells of every failure.
    const done = () => setAsking(false)
    // Passing done for both outcomes also handles a rejection, so it does not surface as an
    // unhandled one.
    onRetry().then(done, done)
  }
  // Only a missing why falls back to message, whereas an empty displayName also gives way to "this
  // provider".
  return (
    <EmptyMessage detail={why ?? message} text={`Couldn’t load models from ${config.displayName || 'this provider'}`}>
      <Button disabled={isAsking} onClick={retry} size="sm" type="button" variant="outline">
        {isAsking && <Spinner className="size-3.5" delay={0} />}
        Retry
      </Button>
      <Button
        onClick={() =>
          openSettings(isOurs ? { kind: 'page', tab: 'General' } : { kind: 'row', mark: `provider:${config.id}`, tab: 'Providers' })
        }
        size="sm"
        type="button"
        variant="outline"
      >
        {isOurs ? 'Check account' : 'Edit providers'}
      </Button>
    </EmptyMessage>
  )
}
