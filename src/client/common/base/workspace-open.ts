import { atom } from 'jotai'
import { api } from './bridge-api.ts'

/** Whether the workspace is open. Until then, the main process refuses most calls. */
export const isWorkspaceOpenAtom = atom(api?.isWorkspaceOpen ?? true)
// Screens that are drawn alone, without the app, get no such news.
isWorkspaceOpenAtom.onMount = (setOpen) => api?.onWorkspaceOpened?.(() => setOpen(true))

/** Says why something isn't there yet. */
export const NOT_OPEN_YET = 'Your Tesselwick folder isn’t open yet'
