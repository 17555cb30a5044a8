import { z } from 'zod'
import * as contextNotes from './context-notes.ts'
import * as requestNotes from './request-notes.ts'
import * as sent from './sent-with-message.ts'
import * as turnNotes from './turn-notes.ts'
import * as wakes from './wakes.ts'

/** The data of every kind of note that the app adds to messages, by the note's name. */
export const DataPartsSchema = z.object({
  actions: contextNotes.ActionsDataPartSchema,
  appEvent: wakes.AppEventDataPartSchema,
  asks: sent.AsksDataPartSchema,
  folderChanges: contextNotes.FolderChangesDataPartSchema,
  pageTakeover: wakes.PageTakeoverDataPartSchema,
  permissionAnswer: wakes.PermissionAnswerDataPartSchema,
  questionAnswer: wakes.QuestionAnswerDataPartSchema,
  attachments: sent.AttachmentsDataPartSchema,
  backgroundProcesses: contextNotes.BackgroundProcessesDataPartSchema,
  branchedFrom: wakes.BranchedFromDataPartSchema,
  browserStatus: contextNotes.BrowserStatusDataPartSchema,
  chatChanges: turnNotes.ChatChangesDataPartSchema,
  chatContext: contextNotes.ChatContextDataPartSchema,
  project: contextNotes.ProjectDataPartSchema,
  ratingCard: turnNotes.RatingCardDataPartSchema,
  requestFailure: requestNotes.RequestFailureDataPartSchema,
  requestNote: requestNotes.RequestNoteDataPartSchema,
  contextRollover: requestNotes.ContextRolloverDataPartSchema,
  dateChange: contextNotes.DateChangeDataPartSchema,
  environmentChange: contextNotes.EnvironmentChangeDataPartSchema,
  fileChanges: turnNotes.FileChangesDataPartSchema,
  fileVersions: turnNotes.FileVersionsDataPartSchema,
  fromChat: wakes.FromChatDataPartSchema,
  intent: sent.IntentDataPartSchema,
  jobEvent: wakes.JobEventDataPartSchema,
  maxSteps: turnNotes.MaxStepsDataPartSchema,
  memory: contextNotes.MemoryDataPartSchema,
  messageGap: contextNotes.MessageGapDataPartSchema,
  modelChange: contextNotes.ModelChangeDataPartSchema,
  outputLimit: turnNotes.OutputLimitDataPartSchema,
  setupChanges: turnNotes.SetupChangesDataPartSchema,
  setupNews: contextNotes.SetupNewsDataPartSchema,
  signedIn: wakes.SignedInDataPartSchema,
  skillMentions: sent.SkillMentionsDataPartSchema,
  stepFacts: turnNotes.StepFactsDataPartSchema,
  taskEvent: wakes.TaskEventDataPartSchema,
  toolResultsCleared: requestNotes.ToolResultsClearedDataPartSchema,
  unknown: requestNotes.UnknownDataPartSchema,
  viewContext: sent.ViewContextDataPartSchema,
  workSummary: turnNotes.WorkSummaryDataPartSchema,
  workspaceInstructions: contextNotes.WorkspaceInstructionsDataPartSchema,
})
export type DataParts = z.infer<typeof DataPartsSchema>
export type DataPartName = keyof DataParts

export const NameSchema = DataPartsSchema.keyof()

type ParsedPayload = { ok: true; value: DataParts[DataPartName] } | { ok: false; reason: string }

/** Validates a note's data according to its name. Fields that the schema doesn't have are removed. */
export function parseDataPayload(name: string, payload: unknown): ParsedPayload {
  const known = NameSchema.safeParse(name)
  if (!known.success) return { ok: false, reason: `no schema for data-${name}` }
  const parsed = DataPartsSchema.shape[known.data].safeParse(payload)
  return parsed.success ? { ok: true, value: parsed.data } : { ok: false, reason: z.prettifyError(parsed.error) }
}

/** The names and schemas of the app's notes. */
export const SessionMessageDataPart = { DataPartsSchema, NameSchema, parseDataPayload }
