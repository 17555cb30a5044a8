import { createContext, useContext, type MouseEvent } from 'react'

/** What a click on a row, a card or a link opens. */
export type OpenTarget =
  | { kind: 'page'; url: string }
  /** A screen of the app, by its address in the window. */
  | { kind: 'screen'; href: string }
  /** A file or folder by the path that was written, and the chat that wrote it. */
  | { kind: 'path'; path: string; chatId?: string }
export type OpenTargetOptions = { addReferral?: boolean }

/** The click, or the key press that acts as one. */
export type OpenEvent = Pick<MouseEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'preventDefault' | 'shiftKey'>

/** The event handlers of everything that can be opened. */
export type OpenGestures = {
  onClick: (event: OpenEvent) => void
  onAuxClick: (event: MouseEvent) => void
  onContextMenu: (event: MouseEvent) => void
}
export type GesturesFor = (target: OpenTarget, options?: OpenTargetOptions) => OpenGestures

/** The surrounding surface decides where things open. Without one, a link never navigates the window away. */
export const OpenGesturesContext = createContext<GesturesFor>(() => ({
  onClick: (event) => event.preventDefault(),
  onAuxClick: (event) => event.preventDefault(),
  onContextMenu() {},
}))

export const useOpenGestures: GesturesFor = (target, options) => useContext(OpenGesturesContext)(target, options)
