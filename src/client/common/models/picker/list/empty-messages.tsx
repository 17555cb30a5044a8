/*
 * Holds what the model list shows in place of rows: a reason in words and, where something can be
 * done, a button for it. EmptyMessage is the shared layout that the messages for a missing and a
 * failed connection fill in, while NoModelsYet has a larger layout of its own. The components
 * decide nothing about which case applies; the caller picks one and passes the callbacks. The only
 * state is the one in RetryButton, which lasts as long as a single attempt.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { Plus } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { FailedModelList } from '../../../../../../main/providers/fetch-model.ts'
import { openSettings } from '../../../modals/settings-modal.ts'
import type { ModelNotice, ModelNoticeAction } from '../../notice/model-notice.ts'
import { AIProviderIcon } from '../../../providers/ai-provider-icon.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { WorkingButton } from '../../../../kit/ui/working-button.tsx'

// Shown when there are no models: says why, and how to get some.

export const EmptyMessage = ({ children, detail, text }: { children?: ReactNode; detail?: string; text: string }) => (
  <div className="grid justify-items-center gap-2 px-4 py-3 text-center">
    <p className="text-sm text-pretty text-muted-foreground">{text}</p>
    {detail && <p className="line-clamp-3 max-w-64 text-xs wrap-anywhere text-soft-foreground select-text">{detail}</p>}
    {children && <div className="mt-1 flex flex-wrap justify-center gap-2">{children}</div>}
  </div>
)

/** Shown if the connection of the chat's model was removed or turned off. */
export const MissingConnection = ({
  notice: { action, text },
  onAction,
}: {
  /**
   * The action may be absent, and then the text stands without a button.
   */
  notice: Pick<ModelNotice, 'action' | 'text'>
  onAction: (action: ModelNoticeAction) => void
}) => (
  <EmptyMessage text={text}>
    {action && (
      <Button onClick={() => onAction(action)} size="sm" type="button" variant="brand">
        {action.label}
      </Button>
    )}
  </EmptyMessage>
)

type FailedConnectionProps = {
  /**
   * Its `why` is preferred as the detail text, with the raw `message` as the fallback.
   */
  error: FailedModelList
  /** Whether the connection is the app's own platform. */
  isOurs: boolean
  /**
   * The promise must settle when the attempt is over, because RetryButton shows its spinner until
   * then.
   */
  onRetry: () => Promise<unknown>
}

/** Shown if the models of a connection couldn't be read. */
export const FailedConnection = ({ error: { config, message, why }, isOurs, onRetry }: FailedConnectionProps) => (
  <EmptyMessage detail={why ?? message} text={`Couldn’t load models from ${config.displayName?.trim() || 'this provider'}`}>
    <RetryButton onRetry={onRetry} />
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

/** Shows a spinner while the lists are loaded again. The result appears around the button. */
export function RetryButton({ onRetry }: { onRetry: () => Promise<unknown> }) {
  // Belongs to this button alone, so two retry buttons on the screen would spin independently.
  const [isAsking, setAsking] = useState(false)
  const retry = () => {
    setAsking(true)
    const done = () => setAsking(false)
    // The same handler is passed for success and failure. A rejected attempt therefore also ends
    // the spinner, and doesn't surface as an unhandled rejection.
    onRetry().then(done, done)
  }
  return (
    <WorkingButton isWorking={isAsking} onClick={retry} size="sm" variant="outline">
      {isAsking && <Spinner className="size-3.5" delay={0} />}
      Try again
    </WorkingButton>
  )
}

/**
 * Provider types whose icons are shown as examples, in this order. They also serve as React keys,
 * so they must differ from each other.
 */
const OFFERED = [OUR_MODELS.providerType, 'chatgpt-account', 'claude-account']

/** Shown if nothing is connected. */
export function NoModelsYet({ onAddProvider }: { onAddProvider: () => void }) {
  // This replaces the whole list, including its search field, so the button takes the focus itself
  // and Enter works at once.
  return (
    <div className="grid justify-items-center gap-1 p-6 text-center">
      <span aria-hidden className="mb-2 flex gap-3">
        {OFFERED.map((type) => (
          <AIProviderIcon className="size-6" colored key={type} type={type} />
        ))}
      </span>
      <p className="text-base font-medium">No models yet</p>
      <p className="max-w-60 text-sm text-pretty text-muted-foreground">Use the AI that you already have.</p>
      <Button autoFocus className="mt-3" onClick={onAddProvider} size="sm" type="button" variant="brand">
        <Plus size={16} strokeWidth={2} />
        Add a provider
      </Button>
    </div>
  )
}

/**
 * Has no autoFocus, unlike the button in NoModelsYet, because it sits below the search field,
 * which needs the focus.
 */
export const AddProviderButton = ({ onClick }: { onClick: () => void }) => (
  <Button onClick={onClick} size="sm" type="button" variant="outline">
    <Plus size={16} />
    Add a provider
  </Button>
)
