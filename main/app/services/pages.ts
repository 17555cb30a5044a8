/*
 * Shows a page's menus and questions in the app window that the page is in, and turns the window's
 * reply into an answer for the page.
 */
import { AlertAnswerSchema, type ShownAlert } from '../../../src/shared/window-commands.ts'
import type { PageRoomServices } from '../../browser-session/page-services-room.ts'
import { popUpMenu } from '../menus/open-menu.ts'
import { getAppWindows } from '../windows/current-windows.ts'

export const servicesForPages: Pick<PageRoomServices, 'ask' | 'showMenu'> = {
  showMenu: (window, rows, at) => popUpMenu(getAppWindows().pages, window, rows, { at }),
  async ask(guest, { buttons, checkbox, detail, message }) {
    // The first button is both the default and the result of a dismissal, so the order matters:
    // for ['Stay', 'Leave'], both are 'Stay'.
    const [dismissedAs] = buttons
    const alert: ShownAlert = {
      buttons,
      defaultButton: dismissedAs,
      detail,
      dismissedAs,
      isFromPage: true,
      message,
      ...(checkbox !== undefined && { checkbox }),
    }
    const answer = await getAppWindows().pages.ask(guest.window, { type: 'showAlert', ...alert })
    // A plain string is the button's name. Any other reply must fit AlertAnswerSchema, or the
    // answer is an empty object without a button.
    return typeof answer === 'string' ? { button: answer } : (AlertAnswerSchema.safeParse(answer).data ?? {})
  },
}
