/*
 * Warns that messages couldn't be loaded, with the error's own words or, if these are missing or
 * empty, general ones, and leaves retrying to the caller.
 */
import { Alert, AlertDescription, AlertTitle } from '../../../kit/ui/alert.tsx'
import { Button } from '../../../kit/ui/button.tsx'

export const FailedMessages = ({ error, onRetry }: { error: Error | null; onRetry: () => void }) => (
  <Alert variant="warning">
    <div className="min-w-0 flex-1">
      <AlertTitle>Couldn’t load messages</AlertTitle>
      <AlertDescription>{error?.message || 'Unknown error occurred'}</AlertDescription>
    </div>
    <Button onClick={onRetry} size="sm" type="button">
      Try again
    </Button>
  </Alert>
)
