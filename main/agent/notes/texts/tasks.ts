/*
 * Writes the notes that pass between a conversation and its background tasks. Downwards,
 * `fromChatModelNote` puts either the rules for a new task or a short heading before the carried
 * text. Upwards, `taskEventModelNote` gives a block per task, made from its standing and its
 * details, then a closing line on what to tell the user. Whether a task waits on its own card is
 * read from the wording of its needs, and that answer shapes the standing, the outcome and the
 * closing line alike.
 */
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import { commandWord } from './sign-ins.ts'
import { carried, line, systemNote } from '../../../base/turns/system-note.ts'
import { lastedInWords } from '../wording.ts'

// Notes that a chat and its tasks send each other.

/** The language of the code fence in which a task names what it needs to go on. */
export const AGENT_NEEDS_LANGUAGE = 'needs'

/** Precedes a task's assignment. `throughStep` is set if its history includes the step that started it. */
function forkNote({ throughStep }: { throughStep: boolean }): string {
  // Needed when the copied history contains the very step that started the task, which could
  // otherwise be taken for work still to be done.
  const lastStep = throughStep
    ? " Its last step, the one that started you, is the conversation's: what it started, asked or saved there is done, and not yours to do again."
    : ''
  const text = [
    `Everything above is this conversation as it stood when you were started on the work below, as a task: you, carrying on in the background while the conversation goes on without you.${lastStep}`,
    "Draw on all of it (the user's words, their memories, what was already found), but do what the assignment says and nothing else the conversation asked for.",
    'Nobody watches here: no question or app sign-in reaches the user, and apps are set up, connected and changed only from the conversation, so an app the work needs that is missing, not connected, or wrong is a line of your needs fence, and the conversation fixes it and sends you on.',
    "`tesselwick task` refuses here, since the conversation alone starts and steers tasks, and `tesselwick memory` and `tesselwick window` only read here: saving a memory and changing the window are the conversation's, from what your report says.",
    'Pages of your own to work in open with `agent-browser tab new <url>`.',
    'A folder or an app on this computer they have not allowed yet is different: ask for it with `ask_permission`, and their answer wakes you here. Waiting on that card is normal and is not a refusal.',
    "You share the conversation's folder and the user's folders with it and with any other task, so a file you make here is named for this job, and one that may be open elsewhere is left alone rather than rewritten.",
    'Your last message is read back into the conversation, which relays it: a line or two saying what came of it, linking what you made or changed outside the folder by the address you were given for it, and a ```files naming what you made, placed where the user can reach it.',
    `If you cannot go on without something from the user, end with a \`\`\`${AGENT_NEEDS_LANGUAGE} instead, one need per line.`,
  ]
  return systemNote`${text.join(' ')}`
}

/**
 * A `call` shows that the history includes the starting step. The text itself follows outside the
 * system note, passed through `carried`.
 */
export function fromChatModelNote({ call, kind, text }: DataParts['fromChat']): string {
  const note =
    kind === 'assignment'
      ? forkNote({ throughStep: call !== undefined })
      : systemNote`The conversation that started you writes to you. Take it into the work of your assignment:`
  return `${note}\n\n${carried(text)}`
}

/** Ends the line of a need for which the task itself has put up a card. */
export const CARD_WAKES_IT = ', which wakes it'
/**
 * Looks for the exact ending, so code that writes such a need must append `CARD_WAKES_IT` last;
 * even a full stop after it would make the task count as not waiting. One matching need is enough.
 */
const waitsOnCard = ({ needs = [] }: TaskEvent) => needs.some((need) => need.endsWith(CARD_WAKES_IT))

export function taskEventModelNote({ events }: DataParts['taskEvent']): string {
  const news = events.length === 1 ? 'News of a task you started:' : 'News of tasks you started:'
  return systemNote`${[news, ...events.map(taskEventLines), whatToTell(events)].join('\n')}`
}

function whatToTell(events: readonly TaskEvent[]): string {
  // Overdue tasks are still running and stopped ones have no result to relay, so if there are no
  // others the closing line asks for nothing to be told.
  const ended = events.filter(({ status, stoppedBy }) => status !== 'overdue' && !stoppedBy)
  if (!ended.length) return 'Nobody typed anything.'
  // A task that waits on its card and has no summary is not news. If another one in the same note
  // has finished, the fuller instruction applies to the whole note.
  const isNews = ended.some((event) => event.summary !== undefined || !waitsOnCard(event))
  const telling = isNews
    ? 'The user has not read these reports: tell them what came of the work, with its files and links.'
    : 'The user sees the card: a line on what it is for is enough.'
  return `Nobody typed anything; this note is why you are awake. ${telling}`
}

function taskEventLines(event: TaskEvent): string {
  const { chatQuestions = [], files = [], handle, needs = [], refused = [], resumable, running = [], stoppedBy, tabs = [] } = event
  // Conditions that fail leave false or undefined here, and the type test at the end keeps only
  // the strings. The order of these entries is the order in the note.
  const details = [
    ...outcomeOf(event),
    ...files.map((file) => `File: \`${line(file)}\``),
    ...needs.map((need) => `Needs: ${line(need)}`),
    refused.length > 0 && `Refused to it, since only you may: ${refused.map((command) => `\`${line(command)}\``).join(', ')}`,
    resumable && `A message carries it on: \`tesselwick task send ${commandWord(handle)}\``,
    running.length > 0 &&
      `${stoppedBy === 'app' ? 'Ended with the app' : 'Left running'}: ${running.map(({ command, id, runningForMs }) => `${line(id)} (\`${line(command)}\`), for ${lastedInWords(runningForMs)}`).join('; ')}`,
    tabs.length > 0 &&
      `Tabs it left open, which may show results: ${tabs.map(({ id, url }) => `${line(id)}${url ? ` at ${line(url)}` : ''}`).join('; ')}`,
    chatQuestions.length > 0 && `Your own card still asks the user: ${chatQuestions.map((question) => `"${line(question)}"`).join(', ')}`,
  ].filter((detail) => typeof detail === 'string')
  return [`- Task ${line(handle)}, "${line(event.title)}", ${standingOf(event)}`, ...details.map((detail) => `  ${detail}`)].join('\n')
}

/**
 * The order of the tests decides the wording. Who stopped a task outranks its status, and waiting
 * on a card outranks `resumable`, so a task that is done, waiting and resumable reads "waits for
 * the user."
 */
function standingOf(event: TaskEvent): string {
  const { activeMs, cachedTokens, resumable, status, stoppedBy, summary, tokens } = event
  if (stoppedBy === 'person') return 'was stopped by the user. Do not start it again unless they ask.'
  if (stoppedBy === 'app') return 'was cut off as the app closed.'
  if (status === 'error') return 'failed.'
  if (status === 'done') {
    if (waitsOnCard(event)) return 'waits for the user.'
    if (resumable) return 'ended before it was through.'
    return summary === undefined ? 'ended without a report.' : 'has finished.'
  }
  const cached = cachedTokens === undefined ? '' : `, ${grouped(cachedTokens)} of them cached`
  return `is still working after ${lastedInWords(activeMs)} and ${grouped(tokens)} tokens${cached}. Stop it or steer it if it has lost its way; else leave it be.`
}

/**
 * Puts a comma wherever a multiple of three digits remains to the right: 1234567 becomes
 * 1,234,567. `\B` keeps one from the front, so 123456 becomes 123,456.
 */
const grouped = (count: number) => String(count).replace(/\B(?=(?:\d{3})+$)/g, ',')

/**
 * The summary means two things: the report of a task that is no longer running, or the latest step
 * of an overdue one.
 */
function outcomeOf(event: TaskEvent): string[] {
  const { ended, inFlight, status, steps = [], summary } = event
  if (status !== 'overdue') {
    // Further lines of a report are indented by two spaces, matching what the caller puts before
    // the first, so they stay under their task. How it ended is left out for a task waiting on its
    // card, whose standing already says so.
    return [
      ...(summary === undefined ? [] : [`Its report: ${carried(summary).replaceAll('\n', '\n  ')}`]),
      ...(ended === undefined || waitsOnCard(event) ? [] : [`How it ended: ${line(ended)}`]),
    ]
  }
  return [
    ...steps.map((step) => `Lately: ${line(step)}`),
    ...(inFlight === undefined ? [] : [`Now: ${line(inFlight)}`]),
    ...(summary === undefined ? [] : [`Its latest step: ${line(summary)}`]),
  ]
}
