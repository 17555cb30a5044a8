import type { ReactElement } from 'react'
import { onLayer } from './toast-queue.ts'
import { toastServices } from './toast-services.ts'
import { DeveloperDetail, ToastCard, drawnToastWords, type ToastButton, type ToastKind, type ToastWords } from './toast-card.tsx'

const ERROR_MS = 10_000
const OTHER_MS = 5_000

export type ToastOptions = {
  /** A toast with the same id as a visible one replaces it. */
  id?: string
  description?: ToastWords
  action?: ToastButton
  cancel?: ToastButton
  icon?: ReactElement
  /** In milliseconds; `Infinity` keeps it until it is dismissed. */
  duration?: number
  /** Only the toast's own buttons close it, because something depends on the answer. */
  isHeld?: boolean
  /** Called when the toast closes by itself. */
  onAutoClose?: () => void
  /** Called when the person dismisses the toast. Clicking one of its buttons doesn't count. */
  onDismiss?: () => void
}
type ErrorOptions = ToastOptions & { cause?: unknown }
type DrawnOptions = {
  id?: string
  title?: string
  description?: string
  duration?: number
  actionable?: boolean
  warning?: boolean
  toasterId?: string
}
type Work = { running: string; done: string; failed: string; run: () => Promise<unknown>; onDone?: () => void }

const member = (kind: ToastKind) => (title: ToastWords, options?: ToastOptions) => show(kind, title, options)

/** Short messages about the result of something that the person did. The interface has no other way to show them. */
export const toast = Object.assign(member('message'), {
  message: member('message'),
  info: member('info'),
  success: member('success'),
  dev: member('dev'),
  error: showError,
  work: showWork,
  drawn: showDrawn,
  dismiss,
})

/**
 * The layer's own ids of the visible toasts. While a toast fades out, the layer drops everything shown under the same id. If the same error
 * occurs again right then, it needs a new one.
 */
const layerIds = new Map<string, string>()
let layerIdCount = 0

type Shown = { id: string; dismissible?: boolean; duration: number; toasterId?: string; onAutoClose?: () => void; onDismiss?: () => void }
let putCount = 0
function put(draw: () => ReactElement, { duration, id, onAutoClose, onDismiss, ...options }: Shown): void {
  const layerId = layerIds.get(id) ?? `${++layerIdCount} ${id}`
  layerIds.set(id, layerId)
  const closing = (tell?: () => void) => () => {
    if (layerIds.get(id) === layerId) layerIds.delete(id)
    tell?.()
  }
  const own = {
    id: layerId,
    // The layer only restarts a toast's timer if the duration has changed, so make each duration slightly different.
    duration: duration + ++putCount / 1000,
    onAutoClose: closing(onAutoClose),
    onDismiss: closing(onDismiss),
  }
  onLayer((layer) => layer.custom(draw, { ...options, ...own }))
}

function dismiss(id: string): void {
  const layerId = layerIds.get(id)
  if (layerId === undefined) return
  layerIds.delete(id)
  onLayer((layer) => layer.dismiss(layerId))
}

let toastCount = 0
function show(kind: ToastKind, title: ToastWords, options: ToastOptions = {}): string {
  const id = options.id ?? `toast-${++toastCount}`
  let isActed = false
  const close = () => dismiss(id)
  const onActed = () => {
    isActed = true
    close()
  }
  // Pass all properties each time, because the layer keeps those that are left out from the toast being replaced.
  put(
    () => (
      <ToastCard
        action={options.action}
        cancel={options.cancel}
        description={options.description}
        icon={options.icon}
        kind={kind}
        onActed={onActed}
        onDismiss={options.isHeld ? undefined : close}
        title={title}
      />
    ),
    {
      id,
      dismissible: !options.isHeld,
      duration: options.duration ?? (kind === 'work' ? Infinity : kind === 'error' ? ERROR_MS : OTHER_MS),
      onAutoClose: options.onAutoClose,
      onDismiss() {
        if (!isActed) options.onDismiss?.()
      },
    },
  )
  return id
}

/** Shows an error. The cause is logged, and its text is only shown in developer mode. */
export function showError(message: ToastWords, { cause, ...options }: ErrorOptions = {}): string {
  const title = typeof message === 'string' ? message : undefined
  if (cause !== undefined) toastServices().logger.error(title ?? 'Toast', cause)
  recordShown(message, options.description)
  // The title is the id, so that the same error isn't shown twice at once.
  return show('error', message, { id: title, ...options, description: errorDescription(options.description, cause) })
}

/** The description of an error. In developer mode, the text of its cause follows. */
function errorDescription(description: ToastWords, cause: unknown): ToastWords {
  const detail = toastServices().isDeveloperMode() ? causeWords(cause) : undefined
  if (!detail || detail === description) return description
  return (
    <>
      {drawnToastWords(description)}
      <DeveloperDetail>{detail}</DeveloperDetail>
    </>
  )
}

function causeWords(cause: unknown): string | undefined {
  if (cause === undefined || cause === null) return undefined
  if (typeof cause === 'string') return cause
  if (cause instanceof Error) return cause.message || cause.name
  try {
    return JSON.stringify(cause)
  } catch {
    return undefined // The value refers to itself. The log has all of it.
  }
}

/** Records an error or a warning in the person's action log, as they see it. */
export function recordShown(message: ToastWords, description?: ToastWords): void {
  if (typeof message !== 'string' || message === '') return
  const isSentence = /[.!?…]$/.test(message)
  const shown = typeof description === 'string' && description !== '' ? `${message}${isSentence ? '' : '.'} ${description}` : message
  toastServices().recordWindowAction({ kind: 'error', message: shown })
}

let workCount = 0
/** A toast for work that continues in the background. It shows a spinner until the work ends, and then the result. */
function showWork({ done, failed, onDone, run, running }: Work): void {
  const id = `work-${++workCount}`
  const attempt = () => {
    show('work', running, { id })
    void Promise.try(run).then(
      () => {
        show('success', done, { id })
        onDone?.()
      },
      (cause: unknown) => {
        const again = (event: { preventDefault(): void }) => {
          event.preventDefault()
          attempt()
        }
        showError(failed, { id, cause, action: { label: 'Try again', onClick: again } })
      },
    )
  }
  attempt()
}

/** A toast whose content the caller renders. `title` and `description` describe it in text. */
function showDrawn(draw: (id: string) => ReactElement, options: DrawnOptions = {}): string {
  const { description, duration = OTHER_MS, id = `toast-${++toastCount}`, title, toasterId, warning } = options
  if (warning) recordShown(title, description)
  put(() => draw(id), { id, duration, toasterId })
  return id
}
