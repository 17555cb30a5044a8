/*
 * Gives agents a command that lists what the person did, merged with the requests their chats
 * made. A call first passes `gate`, then `run` has `rowsOf` read, merge and word the rows before
 * it filters and cuts them, and `text` turns the result into lines. The rows stay oldest first
 * throughout, which the cut to the newest relies on.
 */
import { z } from 'zod'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { gatherTurns } from '@tesselwick/workspace/lib/activity/turns/gather-turns.ts'
import { requestTurn, type RequestTurn } from '@tesselwick/workspace/lib/activity/turns/request-turn.ts'
import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { defineCapability } from '../../agent-tools/capabilities/capability.ts'
import { actionSentence, turnSentence } from './reading/sentences.ts'
import { sharedActions, sharedRequests } from './reading/shared-activity.ts'
import { mayShareActions } from './sharing.ts'

const ACTIVITY_COMMAND = 'What the user did in Tesselwick on this computer, with the AI requests that its chats made.'
const ACTIONS_NOT_SHARED = 'The user keeps what they do in the app from chats. They can share it in Settings.'

/**
 * Milliseconds for each letter that `SINCE` accepts. A letter added to one has to be added to the
 * other.
 */
const UNITS = { m: 60_000, h: 3_600_000, d: 86_400_000 }
const SINCE = /^(\d{1,6})([mhd])$/

/**
 * For example, "30m" gives 30 × 60,000 = 1,800,000. Text that doesn't match gives NaN, so callers
 * rely on the input check having run first.
 */
function sinceMs(since: string): number {
  const [, count, unit] = SINCE.exec(since) ?? []
  return Number(count) * UNITS[unit as keyof typeof UNITS]
}

/**
 * `since` and `grep` are passed on as typed, for the wording of the answer. `earlier` counts the
 * rows that the limit cut off.
 */
type Listed = { rows: AgentRow[]; earlier: number; since: string; grep?: string }

export const activityList = defineCapability({
  name: 'activity.list',
  summary: ACTIVITY_COMMAND,
  input: z
    .object({
      since: z.string().default('2h').describe('How far back: 30m, 2h or 1d. 2h when left out.'),
      grep: z.string().optional().describe('Only the rows with this text in them, in any case.'),
      limit: z.int().min(1).default(60).describe('The newest this many rows. 60 when left out.'),
    })
    // Applied to the whole input, since the message would otherwise name the option twice.
    .refine(({ since }) => SINCE.test(since), '--since takes minutes, hours or days: 30m, 2h or 1d.'),
  gate: () => (mayShareActions() ? { kind: 'allowed' } : { kind: 'refused', message: ACTIONS_NOT_SHARED }),
  async run({ grep, limit, since }, { chatId }): Promise<Listed> {
    // Taken once, so both reads cover the same span.
    const until = Date.now()
    const all = await rowsOf({ chatId, since: until - sinceMs(since), until })
    const wanted = grep?.toLowerCase()
    // Searches the finished sentences, without the time printed before them, and runs before the
    // limit so that older matches aren't lost to newer rows without the text.
    const rows = wanted ? all.filter(({ text }) => text.toLowerCase().includes(wanted)) : all
    // The newest rows are at the end, so the cut is made from there: 70 rows with a limit of 60
    // leave the last 60 and 10 earlier. The limit is at least 1 by the schema, and it has to be,
    // since `slice(-0)` would return all rows.
    return { rows: rows.slice(-limit), earlier: Math.max(0, rows.length - limit), since, ...(grep && { grep }) }
  },
  text: ({ earlier, grep, rows, since }) => {
    const span = `in the last ${since}`
    if (!rows.length) {
      const nothing = `Nothing the user did in Tesselwick on this computer ${span}`
      return `${nothing} ${grep ? `mentions "${grep}".` : 'was logged.'}${hintFor(since)}`
    }
    const about = grep ? `, where it mentions "${grep}"` : ''
    return [
      `What the user did in Tesselwick on this computer ${span}, with the AI requests its chats made, a chat turn to an AI row${about}, oldest first, at their local time. Only what happened in Tesselwick is here: a file they downloaded or saved in another app is not.`,
      ...(earlier ? [`(${earlier} earlier not shown; --limit raises it)`] : []),
      ...rows.map(listed),
    ].join('\n')
  },
  surfaces: {
    cli: {
      words: ['activity', 'list'],
      help: [
        "Oldest first, at the user's local time: folders and files they opened,",
        'files they edited, moved, renamed or trashed, chats they read, pages they',
        'visited in their own tabs, downloads, apps they signed in to or',
        'disconnected, folders and apps they allowed or refused a chat, updates, and',
        'errors the app showed them, with the AI requests its chats made, a chat turn',
        'to a row. The word list is optional: `tesselwick activity --since 1d` runs it.',
      ].join('\n'),
    },
  },
})

/**
 * Suggests the next wider span: 2h leads to 1d, and 1d leads to 30d. From 30 days on there is no
 * hint.
 */
function hintFor(since: string): string {
  const further = sinceMs(since) < UNITS.d ? '1d' : sinceMs(since) < 30 * UNITS.d ? '30d' : undefined
  return further ? ` \`tesselwick activity --since ${further}\` looks further back.` : ''
}

/** For example "2026-03-01 14:05  opened /home/nora/plan.md", in the person's time zone. */
function listed(row: AgentRow): string {
  const date = new Date('action' in row ? row.action.at : row.requests.at)
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
  return `  ${day} ${two(date.getHours())}:${two(date.getMinutes())}  ${row.text}`
}

/**
 * Which of the two keys is present tells `listed` where to find the time.
 */
type AgentRow = { text: string } & ({ action: PersonAction } | { requests: RequestTurn })

/**
 * What the person did and what their chats asked of models, oldest first. `chatId` is the chat that asks; the person's opening of that chat
 * is left out.
 */
async function rowsOf({ chatId, since, until }: { chatId: string; since: number; until: number }): Promise<AgentRow[]> {
  const [actions, requests] = await Promise.all([sharedActions({ since, until }), sharedRequests({ since, until })])
  // Sorting is stable and the loop below turns the list round once more. Turning the actions round
  // here makes those with equal times end up in the order they were read.
  const entries = [
    ...actions
      .toReversed()
      .filter((action) => action.kind !== 'chat' || action.id !== chatId)
      .map((action) => ({ kind: 'action' as const, at: Date.parse(action.at), action })),
    ...requests.map((request) => ({ kind: 'request' as const, at: request.startedAt, request })),
  ].toSorted((one, other) => other.at - one.at)
  // Looks up each title once, however many turns a chat has. An invalid id or a failed lookup
  // gives no title, so one lost chat doesn't fail the whole list.
  const titleOf = onceEach(async (id) => (ChatIdSchema.safeParse(id).success ? chatTitle(id).catch(() => undefined) : undefined))
  const rows: AgentRow[] = []
  // Turns are gathered while the list is newest first, and only then is it put oldest first.
  for (const entry of gatherTurns(entries).toReversed()) {
    if (entry.kind === 'action') rows.push({ action: entry.action, text: actionSentence(entry.action) })
    else {
      const turn = await requestTurn(entry.requests, titleOf)
      rows.push({ requests: turn, text: turnSentence(turn) })
    }
  }
  return rows
}
