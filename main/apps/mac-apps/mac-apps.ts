import { fileURLToPath } from 'node:url'
import type { MacApp } from '../../base/mac/mac-apps.ts'
import type { MacAppTool } from './tools/define-tool.ts'

/** How to start the program that serves a Mac app. The app's name follows these arguments. */
export const MAC_APPS_SERVER = {
  command: process.execPath,
  args: [fileURLToPath(new URL('./server/mac-apps-server.ts', import.meta.url))],
}

/** By the name of each server. Loaded on demand, because their schemas would slow down every start of the app and of its shell. */
const TOOLS: Readonly<Record<string, () => Promise<readonly MacAppTool[]>>> = {
  'apple-calendar': async () => (await import('./tools/calendar.ts')).CALENDAR_TOOLS,
  'apple-contacts': async () => (await import('./tools/contacts.ts')).CONTACT_TOOLS,
  'apple-mail': async () => (await import('./tools/mail.ts')).MAIL_TOOLS,
  'apple-messages': async () => (await import('./tools/messages.ts')).MESSAGE_TOOLS,
  'apple-notes': async () => (await import('./tools/notes.ts')).NOTES_TOOLS,
  'apple-reminders': async () => (await import('./tools/reminders.ts')).REMINDER_TOOLS,
}

/** What agents can do in one of the Mac's own apps. */
export const toolsOfMacApp = async ({ server }: Pick<MacApp, 'server'>): Promise<readonly MacAppTool[]> => (await TOOLS[server]?.()) ?? []
