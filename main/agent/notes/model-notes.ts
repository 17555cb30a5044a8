import type { DataPartName, DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { asksModelNote, pageTakeoverModelNote, permissionAnswerModelNote, questionAnswerModelNote } from './texts/answers.ts'
import {
  branchedFromModelNote,
  intentModelNote,
  messageGapModelNote,
  restoredFileModelNote,
  undoneChatsModelNote,
  undoneInstructionsModelNote,
  undoneMemoriesModelNote,
  undonePlacesModelNote,
  undoneProjectsModelNote,
} from './texts/changes.ts'
import { dateChangeModelNote, environmentChangeModelNote, folderChangesModelNote } from './texts/computer.ts'
import { backgroundProcessesModelNote, jobEventModelNote, maxStepsModelNote, outputLimitModelNote } from './texts/processes.ts'
import { requestModelNote } from './request-notes.ts'
import { modelChangeModelNote } from './texts/running-model.ts'
import { attachmentsModelNote, chatContextModelNote, signedInModelNote, skillMentionsModelNote } from './texts/sent.ts'
import { appEventModelNote } from './texts/sign-ins.ts'
import { actionsModelNote, memoryModelNote, setupNewsModelNote, skillChangesModelNote } from './texts/standing.ts'
import { STATE_NOTES, type NoteOptions } from './state-notes.ts'
import { fromChatModelNote, taskEventModelNote } from './texts/tasks.ts'

type Notes = (string | undefined)[] | string | undefined
type NoteOf = { [Name in DataPartName]: (data: DataParts[Name], options: NoteOptions) => Notes }

const unread = () => undefined

/**
 * What the model reads of each kind of part. A note is made from the stored part alone, with no clock and no look
 * at what is there now: the same history has to give the same request, or the provider's cache is lost.
 */
const NOTE_OF: NoteOf = {
  actions: actionsModelNote,
  appEvent: appEventModelNote,
  asks: asksModelNote,
  attachments: (data, { shellPath }) => attachmentsModelNote(data, shellPath),
  backgroundProcesses: backgroundProcessesModelNote,
  branchedFrom: (data, { shellPath }) => branchedFromModelNote(data, shellPath),
  chatChanges: undoneChatsModelNote,
  chatContext: chatContextModelNote,
  dateChange: dateChangeModelNote,
  environmentChange: environmentChangeModelNote,
  fileVersions: (data, { shellPath }) => [restoredFileModelNote(data, shellPath), undonePlacesModelNote(data, shellPath)],
  folderChanges: (data, { shellPath }) => folderChangesModelNote(data, shellPath),
  fromChat: fromChatModelNote,
  intent: intentModelNote,
  jobEvent: jobEventModelNote,
  maxSteps: maxStepsModelNote,
  memory: memoryModelNote,
  messageGap: messageGapModelNote,
  modelChange: modelChangeModelNote,
  outputLimit: outputLimitModelNote,
  pageTakeover: pageTakeoverModelNote,
  permissionAnswer: permissionAnswerModelNote,
  questionAnswer: questionAnswerModelNote,
  requestNote: requestModelNote,
  setupChanges: (data) => [
    skillChangesModelNote(skillsOf(data)),
    undoneProjectsModelNote(data),
    undoneMemoriesModelNote(data),
    undoneInstructionsModelNote(data),
  ],
  setupNews: setupNewsModelNote,
  signedIn: signedInModelNote,
  skillMentions: skillMentionsModelNote,
  taskEvent: taskEventModelNote,

  // Only told when they differ from the last of their kind; see `createNoteReader`.
  browserStatus: STATE_NOTES.browserStatus.note,
  project: STATE_NOTES.project.note,
  viewContext: STATE_NOTES.viewContext.note,
  workspaceInstructions: STATE_NOTES.workspaceInstructions.note,

  // Shown to the person or read by the app itself, but not by the model.
  contextRollover: unread,
  fileChanges: unread,
  ratingCard: unread,
  requestFailure: unread,
  stepFacts: unread,
  toolResultsCleared: unread,
  unknown: unread,
  workSummary: unread,
}

/** Returns the texts that the model reads for a part, or none if the part holds no news. */
export function modelNotesOf(part: DataPart, options: NoteOptions): string[] {
  // The name always matches the payload, but a union type can't express that.
  const note = NOTE_OF[part.type.slice('data-'.length) as DataPartName] as (data: unknown, options: NoteOptions) => Notes
  return [note(part.data, options)].flat().filter((text) => text !== undefined)
}

function skillsOf({ changes }: DataParts['setupChanges']) {
  const named = (wanted: string) => changes.flatMap(({ change, kind, name }) => (kind === 'skill' && change === wanted ? [name] : []))
  return { created: named('added'), updated: named('changed') }
}
