/** First-run setup's steps, in their order. */
export const SETUP_STEPS = ['welcome-back', 'folder', 'ai', 'model', 'notifications', 'account', 'look'] as const
export type SetupStep = (typeof SETUP_STEPS)[number]

/**
 * Why a workspace's folder can't be used. `cloud`: a service keeps its files online only. `newer`: a newer build has used it.
 * `damaged`: its `workspace.json`. `emptied`: the folder is there, the workspace is not in it. `locked`: its disk can only be read.
 * `foreign`: another account of this computer has what the app keeps there.
 */
export type LostReason =
  | 'missing'
  | 'emptied'
  | 'denied'
  | 'foreign'
  | 'locked'
  | 'newer'
  | 'damaged'
  | 'unreadable'
  | 'unwritable'
  | 'cloud'
  | 'slow'
/** A workspace's folder that a launch looked for and did not find, or could not use. */
export type LostFolder = { path: string; reason: LostReason }

/** What first-run setup is decided on. */
export type SetupFacts = {
  hasTesselwickAccount: boolean
  /** An AI other than the app's own can run a model. */
  hasOwnAI: boolean
  hasUsableAI: boolean
  /** This build has a platform on which there are accounts. */
  hasPlatform: boolean
  notificationsAskable: boolean
  hasWorkspace: boolean
  /** The workspace's folder needs no choosing. */
  folderSettled: boolean
  hasChats: boolean
  lostFolder: LostFolder | null
  /** The workspace holds a chat that a test build made. */
  testedBefore: boolean
}

/** What the person has done of setup. Times are in milliseconds. */
export type SetupRecord = {
  answered: Readonly<Record<string, number>>
  finishedAt?: number
  /** The step that Back led to, until it is answered again. No launch remembers it. */
  backTo?: SetupStep
}

/** What windows draw setup from. It is up while it names a step. */
export type SetupState = {
  step: SetupStep | null
  /** Where Back leads. */
  back: SetupStep | null
  /** The step is shown by itself to somebody who had finished setup. */
  isNewStepOnly: boolean
  facts: SetupFacts
}

/** Whether an unanswered step has anything to ask. */
const APPLIES: Record<SetupStep, (facts: SetupFacts) => boolean> = {
  'welcome-back': ({ testedBefore }) => testedBefore,
  folder: ({ folderSettled }) => !folderSettled,
  ai: ({ hasUsableAI }) => !hasUsableAI,
  model: ({ hasOwnAI }) => hasOwnAI,
  notifications: ({ notificationsAskable }) => notificationsAskable,
  account: ({ hasOwnAI, hasPlatform, hasTesselwickAccount }) => hasOwnAI && hasPlatform && !hasTesselwickAccount,
  look: () => true,
}

/** The steps that Back leads to, and whether there is still a choice on them. A placed folder is moved in Settings. */
const CAN_GO_BACK_TO: Partial<Record<SetupStep, (facts: SetupFacts) => boolean>> = {
  ai: () => true,
  model: APPLIES.model,
  notifications: () => true,
  account: APPLIES.account,
}

/** The step that setup shows now; null once there is nothing to ask. */
export function currentSetupStep(facts: SetupFacts, record: SetupRecord): SetupStep | null {
  // Nothing else can be kept before there is a workspace, also where it was lost long after setup.
  if (!facts.hasWorkspace) return 'folder'
  const { answered, backTo } = record
  if (backTo && CAN_GO_BACK_TO[backTo]?.(facts)) return backTo
  return SETUP_STEPS.find((step) => answered[step] === undefined && APPLIES[step](facts)) ?? null
}

/** The step that Back leads to from this one: the nearest earlier one that was answered. */
export function stepBefore(facts: SetupFacts, record: SetupRecord, step: SetupStep): SetupStep | null {
  if (!facts.hasWorkspace || record.finishedAt !== undefined) return null
  const earlier = SETUP_STEPS.slice(0, SETUP_STEPS.indexOf(step))
  return earlier.findLast((each) => record.answered[each] !== undefined && CAN_GO_BACK_TO[each]?.(facts)) ?? null
}
