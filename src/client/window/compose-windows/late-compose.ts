import { late } from '../../kit/ui/late.tsx'

// Loaded later, because the window's first screen needs none of them.

export const ComposeWindows = late(async () => (await import('./compose-windows.tsx')).ComposeWindows)
export const PopOutChat = late(async () => (await import('./pop-out-button.tsx')).PopOutChat)
export const PopOutNewChat = late(async () => (await import('./pop-out-button.tsx')).PopOutNewChat)
export const OutPlace = late(async () => (await import('./pop-out-button.tsx')).OutPlace)
