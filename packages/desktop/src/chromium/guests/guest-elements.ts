import { runExpression, type OwnWindow } from '../app-window.ts'

/** The guest's element, as an expression in its window's page. */
export const guestElementExpression = (id: string) => `document.querySelector('[data-guest=' + CSS.escape(${JSON.stringify(id)}) + ']')`

/** Calls a method of the element, if it still exists. */
export const askElement = (window: OwnWindow, id: string, call: string) =>
  runExpression(window.session, `${guestElementExpression(id)}?.${call}`)
export const callElementMethod = (window: OwnWindow, id: string, call: string) => void askElement(window, id, call).catch(() => {}) // The window has closed.
