import { late } from '../../late.tsx'

// None of the small windows is needed for the first picture of the window's own screen.

export const ComposeWindows = late(async () => (await import('./compose-windows.tsx')).ComposeWindows)
export const PopOutChat = late(async () => (await import('./pop-out-button.tsx')).PopOutChat)
export const PopOutNewChat = late(async () => (await import('./pop-out-button.tsx')).PopOutNewChat)
export const OutPlace = late(async () => (await import('./pop-out-button.tsx')).OutPlace)
