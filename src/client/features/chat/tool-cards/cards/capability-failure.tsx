/*
 * Renders the error of a call that no provider could run, together with the response body if there
 * is one, and a single button whose role changes. The button first opens the login. Once the login
 * has called back, the same button sends the retry prompt instead.
 */
import { useState } from 'react'
import { useTranscriptServices } from '../../../../common/chats/contexts.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'

type ToolCapabilityFailureProps = {
  errorMessage: string
  onRetry?: (prompt: string) => void
  /** Explains why a provider is missing, if adding one solves the problem. */
  providerGuardDescription?: string
  responseBody?: string
  retryMessage?: string
}

/** Shown instead of a card's content if no provider could run the call. */
export function ToolCapabilityFailure(props: ToolCapabilityFailureProps) {
  const { errorMessage, onRetry, providerGuardDescription, responseBody, retryMessage = '' } = props
  const { openLogin } = useTranscriptServices()
  const [hasAdded, setHasAdded] = useState(false)
  // `act` is undefined when the handler for the current stage is missing, and the button is then
  // left out rather than doing nothing. Without `onRetry`, for example, it disappears as soon as a
  // provider has been added.
  const act = hasAdded ? onRetry && (() => onRetry(retryMessage)) : openLogin && (() => openLogin(() => setHasAdded(true)))
  return (
    <ToolCardSection collapsedHeight={256}>
      <div className="flex flex-col items-start gap-2 px-3.5 py-2.5">
        <p className="text-sm wrap-anywhere text-muted-foreground">{errorMessage}</p>
        {responseBody && (
          <pre className="max-h-32 w-full overflow-y-auto rounded-md bg-muted px-2.5 py-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap">
            {responseBody}
          </pre>
        )}
        {providerGuardDescription && act && (
          <Button onClick={act} size="xs" type="button">
            {hasAdded ? 'Try again' : 'Add a provider'}
          </Button>
        )}
      </div>
    </ToolCardSection>
  )
}
