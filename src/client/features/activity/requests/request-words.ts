import type { ActivityRow } from '@tesselwick/workspace/lib/activity/requests/activity-row.ts'

export const STATUS_LABELS: Readonly<Record<ActivityRow['status'], string>> = {
  finished: 'Finished',
  failed: 'Failed',
  limited: 'Limit reached',
  stopped: 'Stopped',
}

/** What requests are made for. `label` names the request among its turn's, `did` says what was done. */
const PURPOSES: Readonly<Record<string, { label: string; did: string }>> = {
  chat: { label: 'Reply', did: 'Replied' },
  task: { label: 'Task', did: 'Worked on a task' },
  title: { label: 'Chat name', did: 'Named the chat' },
  'next-message': { label: 'Suggested next message', did: 'Suggested a next message' },
  'work-summary': { label: 'Summary of the work', did: 'Summarized the work' },
  'web-search': { label: 'Web search', did: 'Searched the web' },
  'x-search': { label: 'Search on X', did: 'Searched X' },
  image: { label: 'Image', did: 'Made an image' },
  'app-search': { label: 'Search for apps', did: 'Searched for apps' },
  'chat-search': { label: 'Search for chats', did: 'Searched your chats' },
  'settings-search': { label: 'Search in Settings', did: 'Searched Settings' },
  'project-emoji': { label: 'Icons for a project', did: 'Suggested icons for a project' },
  'account-check': { label: 'Check of an account', did: 'Checked an account' },
}

/** Purposes that answer the person in a chat. The chat's name is enough to say what was done. */
export const ANSWERS: ReadonlySet<string> = new Set(['chat'])

/** Makes a readable name for a purpose that only a later version of the app knows. */
const inWords = (purpose: string) => purpose.charAt(0).toUpperCase() + purpose.slice(1).replaceAll('-', ' ')
const wordsOf = (purpose: string) => (Object.hasOwn(PURPOSES, purpose) ? PURPOSES[purpose] : undefined)

export const purposeLabel = (purpose: string): string => wordsOf(purpose)?.label ?? inWords(purpose)
export const didOf = (purpose: string): string => wordsOf(purpose)?.did ?? inWords(purpose)
