import { z } from 'zod'

const text = z.string()
const filled = text.min(1)
const names = z.array(text)
/** How many names were left out of a long list. */
const more = z.int().positive().optional()
const when = {
  at: z.iso.datetime({ precision: 3 }),
  /** The workspace that was open. Only the action log notes it, since all workspaces share it. */
  workspace: text.optional(),
}

/** The kinds of actions that the action log itself stores, each with its fields. */
const LOGGED = {
  folder: { path: filled, selected: names.min(1).optional(), more },
  chat: { id: filled, title: text },
  screen: { name: filled },
  error: { message: filled, where: text.optional() },
  edit: { path: text },
  copy: { from: text, names, more, to: text },
  move: { from: text, names, more, to: text },
  rename: { from: text, to: text },
  trash: { paths: names, more },
  'new-folder': { path: text },
  setting: { name: text, value: text },
  app: { name: text, did: z.enum(['signed in', 'disconnected', 'failed to sign in']) },
  update: { from: text, to: text },
  capped: { of: text, dropped: z.int().positive() },
}

/** Actions that other stores keep: opened pages and files, downloads, and answers to permissions. */
const KEPT_ELSEWHERE = {
  page: { url: text, title: text.optional() },
  file: { path: text },
  'open-with': { path: text, app: text.optional() },
  download: { path: text, url: text.optional() },
  permission: { id: text, title: text, did: z.enum(['allowed', 'refused']), path: text.optional(), app: text.optional() },
}

type Fields = Record<string, z.ZodRawShape>
type ActionOf<Kinds extends Fields> = {
  [Kind in keyof Kinds]: z.ZodObject<{ kind: z.ZodLiteral<Kind & string> } & typeof when & Kinds[Kind]>
}[keyof Kinds]

function actionsOf<Kinds extends Fields>(kinds: Kinds) {
  const each = Object.entries(kinds).map(([kind, fields]) => z.object({ kind: z.literal(kind), ...fields, ...when }))
  return z.discriminatedUnion('kind', each as unknown as [ActionOf<Kinds>, ...ActionOf<Kinds>[]])
}

export const LoggedActionSchema = actionsOf(LOGGED)
export type LoggedAction = z.infer<typeof LoggedActionSchema>

/** Any action of the person in the app, whichever store keeps it. */
export const PersonActionSchema = actionsOf({ ...LOGGED, ...KEPT_ELSEWHERE })
export type PersonAction = z.infer<typeof PersonActionSchema>

type Unnoted<Action> = Action extends unknown ? Omit<Action, keyof typeof when> : never
/** An action as callers report it. The log adds the time and the workspace. */
export type ActionToLog = Unnoted<LoggedAction>
