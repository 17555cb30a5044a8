import { z } from 'zod'

// Schemas that are used in several notes and in the records of asks.

/** The state of each app on a sign-in card. */
export const SignInProgressSchema = z
  .array(
    z.object({
      /** The account with which the app is signed in, if known. */
      account: z.string().optional(),
      name: z.string(),
      slug: z.string(),
      standing: z.enum(['connected', 'declined', 'failed', 'waiting']),
    }),
  )
  .min(1)
export type SignInProgress = z.infer<typeof SignInProgressSchema>

/** Apps that a sign-in call asked for but that aren't on its card. */
export const NotOnCardSchema = z.array(z.object({ reason: z.string(), slug: z.string() })).min(1)
export type NotOnCard = z.infer<typeof NotOnCardSchema>

/** The subject of a permission: a folder, an app on the computer, or a tab of the chat's browser. */
export const PermissionOnSchema = z.enum(['folder', 'app', 'page'])
export type PermissionOn = z.infer<typeof PermissionOnSchema>

export const PermissionDecisionSchema = z.enum(['allowed', 'always', 'declined'])
/** `allowed`: for this chat. `always`: for every chat. `declined`: the person chose "Not now". */
export type PermissionDecision = z.infer<typeof PermissionDecisionSchema>

/** What a session was last told about an app. Each computer has its own connections. */
export const ToldAppSchema = z.object({
  name: z.string(),
  connected: z.boolean(),
  /** The computer to which this applies. */
  device: z.string(),
  /** Changes whenever the contents of the app's folder do. */
  fingerprint: z.string(),
  /** The app's website, if it is used on the web. */
  web: z.string().optional(),
})
export const ToldAppsSchema = z.record(z.string(), ToldAppSchema)
export type ToldApps = z.infer<typeof ToldAppsSchema>

export const AppEventSchema = z.object({
  event: z.enum(['added', 'changed', 'connected', 'declined', 'disconnected', 'failed', 'removed']),
  name: z.string(),
  slug: z.string(),
  account: z.string().optional(),
  detail: z.string().optional(),
  /** How the sign-in ended, if it didn't connect the app. */
  signIn: z.object({ ended: z.enum(['canceled', 'expired', 'failed', 'refused']), web: z.string().optional() }).optional(),
  web: z.string().optional(),
})
export type AppEvent = z.infer<typeof AppEventSchema>

/** The person's answers to a card with questions, in the order of the card. */
export const QuestionAnswerSchema = z.object({
  replies: z.array(z.union([z.object({ picked: z.array(z.string()) }), z.object({ skipped: z.literal(true) })])),
  /** What the person wrote in addition to their answers. */
  note: z.string().optional(),
})
export type QuestionAnswer = z.infer<typeof QuestionAnswerSchema>

/** A web page as it was at some moment. */
export const PageSeenSchema = z.object({ title: z.string().optional(), url: z.string() })

/** The task that is using a tab. */
export const TabHolderSchema = z.object({ id: z.string(), title: z.string() })

/** Set when the person has undone a card's changes. */
export const UndoneSchema = z.object({
  /** In ISO 8601. */
  at: z.string(),
  /** How many changes couldn't be undone. */
  skipped: z.number(),
})

/** A folder that a session was told it may use. `path` is the folder's path on the computer that gave access. */
export const ToldFolderSchema = z.object({ device: z.string().optional(), path: z.string() })
export type ToldFolder = z.infer<typeof ToldFolderSchema>

/**
 * What a session was told about its computer. In addition to these facts, there is one for each folder for which the shell has a variable.
 * A note about changes only contains the facts that changed.
 */
export const EnvironmentSchema = z
  .object({
    computer: z.string().optional(),
    platform: z.string().optional(),
    timeZone: z.string().optional(),
    homeFolder: z.string().optional(),
    outputFolder: z.string().optional(),
    /** Commands that aren't in the shell's own list. Empty if there are none. */
    commands: z.string().optional(),
    imageOptions: z.string().optional(),
  })
  .catchall(z.string())
export type Environment = z.infer<typeof EnvironmentSchema>
