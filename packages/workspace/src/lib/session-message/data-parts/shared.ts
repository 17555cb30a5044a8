import { z } from 'zod'

// Shapes that several notes carry, and that the records of asks embed.

/** Where each app on one sign-in card stands. */
export const SignInProgressSchema = z
  .array(
    z.object({
      /** The account that the app is signed in as, once it is named. */
      account: z.string().optional(),
      name: z.string(),
      slug: z.string(),
      standing: z.enum(['connected', 'declined', 'failed', 'waiting']),
    }),
  )
  .min(1)
export type SignInProgress = z.infer<typeof SignInProgressSchema>

/** The apps that a sign-in call named and that got no row on its card. */
export const NotOnCardSchema = z.array(z.object({ reason: z.string(), slug: z.string() })).min(1)
export type NotOnCard = z.infer<typeof NotOnCardSchema>

/** What a permission is for: a folder, an app of the computer, or a tab of the chat's browser. */
export const PermissionOnSchema = z.enum(['folder', 'app', 'page'])
export type PermissionOn = z.infer<typeof PermissionOnSchema>

export const PermissionDecisionSchema = z.enum(['allowed', 'always', 'declined'])
/** `allowed` opens it to this chat, `always` to every chat; `declined` is the card's "Not now". */
export type PermissionDecision = z.infer<typeof PermissionDecisionSchema>

/** An app as a session was last told of it; connections are each computer's own. */
export const ToldAppSchema = z.object({
  name: z.string(),
  connected: z.boolean(),
  /** The computer that the reading was made on. */
  device: z.string(),
  /** Differs as soon as the app's folder holds something else. */
  fingerprint: z.string(),
  /** The site of an app whose work happens on the web. */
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
  /** How a sign-in ended that did not connect the app. */
  signIn: z.object({ ended: z.enum(['canceled', 'expired', 'failed', 'refused']), web: z.string().optional() }).optional(),
  web: z.string().optional(),
})
export type AppEvent = z.infer<typeof AppEventSchema>

/** What the person answered on a card of questions: one reply for each, in the card's order. */
export const QuestionAnswerSchema = z.object({
  replies: z.array(z.union([z.object({ picked: z.array(z.string()) }), z.object({ skipped: z.literal(true) })])),
  /** The person's own words beside their answers. */
  note: z.string().optional(),
})
export type QuestionAnswer = z.infer<typeof QuestionAnswerSchema>

/** A page as it stood at one moment. */
export const PageSeenSchema = z.object({ title: z.string().optional(), url: z.string() })

/** The task at work in a tab. */
export const TabHolderSchema = z.object({ id: z.string(), title: z.string() })

/** Written once the person took a card's changes back. */
export const UndoneSchema = z.object({
  /** ISO 8601 text. */
  at: z.string(),
  /** How many changes stayed as they were. */
  skipped: z.number(),
})

/** A folder that a session was told it reaches, by its place on the computer that granted it. */
export const ToldFolderSchema = z.object({ device: z.string().optional(), path: z.string() })
export type ToldFolder = z.infer<typeof ToldFolderSchema>

/**
 * What a session was told of the computer it runs on: these facts, and one for each folder that the
 * shell names by a variable. A change note holds only the facts that differ.
 */
export const EnvironmentSchema = z
  .object({
    computer: z.string().optional(),
    platform: z.string().optional(),
    timeZone: z.string().optional(),
    homeFolder: z.string().optional(),
    outputFolder: z.string().optional(),
    /** Commands beyond the shell's own list; empty text when there are none. */
    commands: z.string().optional(),
    imageOptions: z.string().optional(),
  })
  .catchall(z.string())
export type Environment = z.infer<typeof EnvironmentSchema>
