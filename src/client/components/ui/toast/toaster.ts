import { late } from '../../late.tsx'
import type { ToastLayerProps } from './toast-layer.tsx'

/** Where a window's toasts show. Those that were shown before it has come wait for it. */
export const Toaster = late<ToastLayerProps>(async () => (await import('./toast-layer.tsx')).ToastLayer)
