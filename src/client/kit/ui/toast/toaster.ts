import { late } from '../late.tsx'
import type { ToastLayerProps } from './toast-layer.tsx'

/** The layer for a window's toasts. Toasts created before it has loaded wait for it. */
export const Toaster = late<ToastLayerProps>(async () => (await import('./toast-layer.tsx')).ToastLayer)
