/*
 * Describes the screen and the message's surroundings in sentences that give words such as "this"
 * and "it" something to refer to. viewContextModelNote puts the screen first, picked by the screen
 * value, then whatever was sent along, then the state of the question cards. Helpers with nothing
 * to tell return an empty string, which is filtered out. Fields that belong to a screen can be
 * missing, so the screen helpers fall back to a vaguer sentence. Titles and other outside text
 * pass through line before they are placed in a sentence.
 */
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { commandWord } from './sign-ins.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Tells what the person saw when they sent a message, and so what "this", "here" and "it" mean in it.

type SpellPath = (hostPath: string) => string
/**
 * The part that window tabs and browser tabs have in common: the task, if any, that is working in
 * the tab.
 */
type Held = { heldBy?: { id: string; title: string } | undefined }
type Task = NonNullable<ViewContext['task']>

/**
 * Limits the window's tabs only; the chat's browser tabs are all listed.
 */
const TABS_NAMED_MAX = 12

export function viewContextModelNote(data: ViewContext, shellPath: SpellPath): string {
  // The order matters: the note on chosen files says that "this" means them first and the screen
  // second, so it has to follow the screen. tabsNote is joined without a separator because it
  // brings its own line break.
  const sentences = [
    screenNote(data, shellPath) + tabsNote(data),
    chosenNote(data, shellPath),
    chatsNote(data),
    questionNote(data),
    questionsNote(data),
    unreadNote(data),
    lateAnswersNote(data),
  ]
  return systemNote`${sentences.filter(Boolean).join('\n')}`
}

const quoted = (text: string) => `"${line(text)}"`
/**
 * A chat without an id is named by its title alone, so the agent isn't shown an empty id.
 */
const chatNamed = ({ id, title }: NonNullable<ViewContext['chat']>) => `${quoted(title)}${id === undefined ? '' : ` (id ${line(id)})`}`
/**
 * Begins with a comma because it continues a phrase in parentheses, as in "(tab 3, where task 7
 * ("Report") is at work)".
 */
const heldClause = ({ heldBy }: Held) => (heldBy ? `, where task ${line(heldBy.id)} (${quoted(heldBy.title)}) is at work` : '')

/**
 * Has no default case, so under strict null checks a new screen fails to compile until it has a
 * sentence here.
 */
export function screenNote(data: ViewContext, shellPath: SpellPath): string {
  const { chat, folder, screen } = data
  switch (screen) {
    case 'apps':
      return appNote(data)
    case 'browser':
      return pageNote(data)
    case 'conversation':
      return 'When the user sent this, the window showed this conversation, with nothing else in view beside it.'
    case 'chat':
      // Without the chat's details there is nothing to name, so the words "That chat" aren't
      // explained either.
      return chat
        ? `When the user sent this, the window showed another chat, ${chatNamed(chat)}. "That chat" refers to it.`
        : 'When the user sent this, the window showed another chat.'
    case 'computer':
      return `When the user sent this, the folder view showed ${folderShown(folder)}. "This folder", "here", "in here" and "these" refer to that.`
    case 'file':
      return fileNote(data, shellPath)
    case 'home':
      return 'When the user sent this, the window showed a new tab: the box that opens any screen or asks you. Nothing in particular is in view.'
    case 'skills':
      return 'When the user sent this, the window showed the Skills screen: every skill a task can load, grouped by where it comes from. Nothing in particular is in view unless they name one.'
    case 'task':
      return taskNote(data)
    case 'tasks':
      return tasksNote(data)
  }
}

function folderShown(folder: ViewContext['folder']): string {
  if (!folder) return 'a folder'
  // The second path is told only when it differs from the displayed one; otherwise the sentence
  // would give the same path twice.
  const reached = folder.mount === undefined || folder.mount === folder.display ? '' : `, which you reach at \`${line(folder.mount)}\``
  const selected = folder.selected.length ? `, with ${folder.selected.map((name) => `\`${line(name)}\``).join(', ')} selected` : ''
  return `the folder \`${line(folder.display)}\`${reached}${selected}`
}

function appNote({ app }: ViewContext): string {
  if (!app) {
    return 'When the user sent this, the window showed the Apps screen: the directory of apps, connected ones first. Nothing in particular is in view unless they name an app.'
  }
  // Expects an app from here on; without one, the screen was the directory.
  const { name, reading, slug, standing } = app
  // If the page is beside its chat, the window doesn't know this.
  const stands = standing === 'unknown' ? '' : `, which is ${describeStanding(standing)}`
  const shown = `When the user sent this, the window showed the page of the app ${quoted(name)} (slug ${line(slug)})${stands}. "This app", "this", and "it" refer to it.`
  if (!reading) return shown
  // Quote the arguments: they come from the service, and the agent runs this command.
  const command = `tesselwick app call ${commandWord(slug)} ${commandWord(reading.tool)} ${shellQuoted(line(reading.args))}`
  // Narrows "this" from the app, as the sentence before has it, to the record that was open, so it
  // must come last.
  return `${shown} They had ${quoted(reading.title)} open in it; \`${command}\` reads it, and "this" means that record.`
}

/**
 * A standing that isn't listed here gets the fallback in describeStanding. The unknown one never
 * reaches it, because appNote leaves the clause out.
 */
const STANDINGS = new Map([
  ['connected', 'connected and ready to use'],
  ['declined', 'not connected: the user declined the last ask'],
  ['failed', 'not connected: the last attempt failed'],
  ['needs-key', 'waiting for a key from the user'],
  ['needs-sign-in', 'waiting for the user to sign in'],
  ['not-set-up', 'listed in the directory but not set up: it has no folder yet'],
  ['stale', 'connected, but its manifest changed since it was tested'],
])
const describeStanding = (standing: string): string => STANDINGS.get(standing) ?? 'set up but not tested yet'

export function pageNote({ page }: ViewContext): string {
  if (!page) {
    return 'When the user sent this, the window showed the Browser with no tab open. "This page" refers to nothing yet, and there is no tab to work in until one is opened: `tesselwick window show <url>` opens one.'
  }
  const { focus, selection, tab, tabs = [], title, unread, url } = page
  // Without a tab id there is nothing to call theirs, so the page is then described without saying
  // whose tab it is.
  const isTheirs = tab !== undefined && page.theirs === true
  // Stays undefined when the tab isn't in the list, as can happen with a tab outside this chat.
  // The filter further down then removes nothing.
  const shown = tabs.find(({ id }) => id === tab)
  // Three cases: no known tab adds nothing, the user's own tab is marked as outside the chat, and
  // the chat's tab also tells which task is working in it.
  const where =
    tab === undefined
      ? ''
      : isTheirs
        ? `, in their own tab ${line(tab)}, outside this chat`
        : ` (this chat's tab ${line(tab)}${shown ? heldClause(shown) : ''})`
  const words = selection ? ` Selected on it: ${quoted(selection)}.` : ''
  const cursor = focus ? ` Their cursor is in ${line(focus)}.` : ''
  // Said outright, because a missing selection or cursor would otherwise read as if there were
  // none.
  const silent = unread
    ? ' The page did not answer (it may be showing a dialog or be busy), so what is selected on it and where their cursor is could not be read.'
    : ''
  const ways = isTheirs
    ? ' To work in it, open its address in a tab of your own, which has their sign-ins but not what they typed or scrolled to. To act in this very tab as it stands, say so in your reply and ask them to add it to their next message.'
    : ''
  // Compares the objects themselves, which works because shown was found in this same array. An
  // empty title falls back to the address.
  const others = tabs
    .filter((other) => other !== shown)
    .map((other) => `${quoted(other.title || other.url)} at ${line(other.url)} (tab ${line(other.id)}${heldClause(other)})`)
  // If the page on screen is the user's own, it isn't one of the chat's tabs, and "other" would
  // wrongly count it among them.
  const other = isTheirs ? '' : 'other '
  return [
    `When the user sent this, the browser showed${title ? ` ${quoted(title)}` : ''} at ${line(url)}${where}. "This page", "this site", "this" and "here" refer to it.${words}${cursor}${silent}${ways}`,
    others.length ? `This chat's ${other}tabs, not on screen: ${others.join('; ')}.` : `This chat has no ${other}tabs.`,
  ].join('\n')
}

export function fileNote({ file, folder }: ViewContext, shellPath: SpellPath): string {
  if (!file) return 'When the user sent this, a file was open in the folder view. "This file" and "this" refer to it.'
  const within = folder ? ` It sits in \`${line(folder.display)}\`, which "this folder" means.` : ''
  // A path already spelled for the agent wins; only without one is the host path converted.
  return `When the user sent this, the folder view showed the file \`${line(file.agentPath ?? shellPath(file.path))}\` open. "This file", "this" and "it" refer to it.${within}`
}

/**
 * Words the state for use inside a list, where taskNote needs a clause with "which". A status that
 * is neither working nor unfinished counts as finished.
 */
const stateOfTask = ({ status, step }: Task) =>
  status === 'working' ? `working${step ? ` on ${quoted(step)}` : ''}` : status === 'unfinished' ? 'stopped before it was done' : 'finished'

function taskNote({ task }: ViewContext): string {
  if (!task) return 'When the user sent this, the window showed one of your tasks. "This task" and "it" refer to it.'
  const { id, status, step, title } = task
  const ended = status === 'unfinished' ? 'which stopped before it was done' : 'which has finished'
  // The step is told only while the task works; for an ended task it would suggest that something
  // is still going on.
  const standing = status === 'working' ? `which is working now${step ? `, on ${quoted(step)}` : ''}` : ended
  const command = (word: string) => `\`tesselwick task ${word} ${commandWord(id)}\``
  return `When the user sent this, the Tasks screen showed your task ${quoted(title)} (id ${line(id)}), ${standing}. "This task", "this", "it" and "the task" refer to it: steer it with ${command('send')}, stop it with ${command('stop')}, read it with ${command('log')}.`
}

function tasksNote({ tasks = [] }: ViewContext): string {
  if (!tasks.length) {
    return 'When the user sent this, the window showed the Tasks screen, with no tasks yet. "These" refers to nothing yet.'
  }
  // Keeps the order of the array, because the sentence below promises that "the first one" counts
  // down this list. Sorting or filtering here would make the agent pick the wrong task.
  const named = tasks.map((task) => `${quoted(task.title)} (id ${line(task.id)}, ${stateOfTask(task)})`).join('; ')
  return `When the user sent this, the window showed the Tasks screen: your tasks, listed as ${named}. "These", "them" and "the tasks" refer to that list; "the first one" and the like count down it.`
}

/** Names the window's tabs for the agent. The browser screen lists the chat's tabs instead. */
function tabsNote({ screen, tabs = [] }: ViewContext): string {
  if (!tabs.length || screen === 'browser') return ''
  const named = tabs
    .slice(0, TABS_NAMED_MAX)
    .map((tab) => `${quoted(tab.title)} at ${line(tab.at)}${tab.id === undefined ? '' : ` (tab ${line(tab.id)}${heldClause(tab)})`}`)
  // With 15 tabs, 12 are named and the sentence ends in "; and 3 more". With 12 or fewer, the rest
  // is 0 and nothing is added.
  const rest = tabs.length - named.length
  return `\nTabs open in the window: ${named.join('; ')}${rest > 0 ? `; and ${rest} more` : ''}.`
}

function chosenNote({ chosen = [] }: ViewContext, shellPath: SpellPath): string {
  if (!chosen.length) return ''
  const named = chosen.map(({ agentPath, kind, path }) => `the ${kind} \`${line(agentPath ?? shellPath(path))}\``).join('; ')
  // Matches the pronouns to the number of files, so that one file is "it" and several are "them".
  const [these, them] = chosen.length === 1 ? ['this', 'it'] : ['these', 'them']
  return `They chose to send ${these} with the message: ${named}. "This", "these" and "it" refer to ${them} first, then to what was on screen.`
}

/** Names the chats that were sent with the message, besides what was on screen. */
export function chatsNote({ attached = [], chat, screen }: ViewContext): string {
  // A chat in view on a screen other than the chat screen counts as sent too, because no sentence
  // about the screen names it.
  const sent = [...attached.filter((chip) => chip.kind === 'chat'), ...(chat ? [chat] : [])]
  // Keyed by id, or by title where there is no id, so a chat that was both attached and in view is
  // named once.
  const named = new Map(sent.map((each) => [each.id ?? each.title, chatNamed(each)]))
  // screenNote has already named this chat. The key must be built as above, or the chat would be
  // told twice. If it was the only one, the map is empty and the note is left out.
  if (chat && screen === 'chat') named.delete(chat.id ?? chat.title)
  return named.size
    ? `They chose to send ${named.size === 1 ? 'this chat' : 'these chats'} too: ${Array.from(named.values()).join('; ')}.`
    : ''
}

/** Names what the person had answered on the cards that the message closed, and what is still open. */
function questionsNote({ questions = [] }: ViewContext): string {
  const answered = questions.flatMap(({ answer, text }) => (answer ? `${quoted(text)}: ${answer.map(line).join(', ')}` : []))
  const open = questions.flatMap(({ answer, text }) => (answer ? [] : quoted(text)))
  // A single open question with no answers yet gives no note here. Two open ones do, and so does
  // one open beside one answered.
  if (!answered.length && open.length < 2) return ''
  return [
    'This message closed your cards.',
    answered.length > 0 && `They had already answered: ${answered.join('; ')}.`,
    open.length > 0 && `Still open: ${open.join('; ')}. Ask again what you need and the message does not answer.`,
  ]
    .filter(Boolean)
    .join(' ')
}

/** Keeps the agent from taking words for an answer. The note isn't repeated with the next message if that is begun unread, too. */
const unreadNote = ({ unreadQuestions = [] }: ViewContext): string =>
  unreadQuestions.length
    ? `Your card is up, but they had not read it when they began to write: ${unreadQuestions.map(quoted).join('; ')}. Nothing they write answers that until a note says otherwise. Their answer on the card wakes you.`
    : ''

function lateAnswersNote({ lateAnswers = [] }: ViewContext): string {
  // Replies belong to questions by position, so both arrays must keep their order. A question
  // without a reply, or whose reply has no picked choices, is skipped, and the note for the whole
  // card follows its answers.
  const answers = lateAnswers.flatMap(({ answer, questions }) => [
    ...questions.flatMap((question, index) => {
      const reply = answer.replies[index]
      return reply && 'picked' in reply ? `${quoted(question)}: ${line(reply.picked.join(', '))}` : []
    }),
    ...(answer.note ? [`their note: ${line(answer.note)}`] : []),
  ])
  return answers.length
    ? `From another computer, they had also answered earlier questions of yours, which you only learn now: ${answers.join('; ')}. This answers nothing that you asked since. Say so if it changes what you did.`
    : ''
}

/** Explains that a number or a choice's words in the message are the answer to this question. */
function questionNote({ question }: ViewContext): string {
  if (!question) return ''
  const { at, choices, of, text } = question
  // Counts from 1, so the choices Red and Blue become "1. Red; 2. Blue", and a bare "2" in the
  // message means Blue.
  const numbered = choices.map((label, index) => `${index + 1}. ${line(label)}`).join('; ')
  // The position is told only when the card holds several questions: at 2 of 3 gives "question 2
  // of 3", while a lone question is just quoted.
  return `Your card was up, on ${of > 1 ? `question ${at} of ${of}, ` : ''}${quoted(text)} (${numbered}). A number or a choice's words in this message answer that question.`
}
