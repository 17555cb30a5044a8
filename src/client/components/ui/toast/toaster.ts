import { late } from '../../late.tsx'

/** Where a window's toasts show. Those that were shown before it has come wait for it. */
export const Toaster = late<{ id?: string }>(async () => (await import('./toast-layer.tsx')).ToastLayer)
