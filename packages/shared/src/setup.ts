export const SETUP_STEPS = ['welcome-back', 'folder', 'ai', 'model', 'notifications', 'account', 'look'] as const
export type SetupStep = (typeof SETUP_STEPS)[number]

/**
 * Why a workspace's folder can't be used.
 * `cloud`: a service keeps its files online only.
 * `newer`: a newer build has used it.
 * `damaged`: its `workspace.json` is damaged.
 * `emptied`: the folder exists, but the workspace isn't in it.
 * `locked`: its disk is read-only.
 * `foreign`: the app's data in it belongs to another account of this computer.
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
/** A workspace's folder that the app couldn't find or use when it started. */
export type LostFolder = {
  path: string
  reason: LostReason
  /** Its disk is connected, so somebody has moved or deleted the folder or what was in it. */
  isDiskThere?: true
}

/** The facts that decide which steps of first-run setup to show. */
export type SetupFacts = {
  hasTesselwickAccount: boolean
  /** An AI other than the app's own can run a model. */
  hasOwnAI: boolean
  hasUsableAI: boolean
  /** This build has a platform on which people can have accounts. */
  hasPlatform: boolean
  notificationsAskable: boolean
  hasWorkspace: boolean
  /** The person doesn't have to choose the workspace's folder. */
  folderSettled: boolean
  hasChats: boolean
  lostFolder: LostFolder | null
  /** The workspace contains a chat made by a test build. */
  testedBefore: boolean
}

/** What the person has done in setup so far. Times are in milliseconds. */
export type SetupRecord = {
  answered: Readonly<Record<string, number>>
  finishedAt?: number
  /** The step that the person went back to, until they answer it again. Not kept when the app restarts. */
  backTo?: SetupStep
}

/** What windows need to draw setup. They show it while `step` isn't null. */
export type SetupState = {
  step: SetupStep | null
  /** The step that the Back button leads to. */
  back: SetupStep | null
  /** Only this one step is shown, because the person has already finished setup. */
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

/**
 * The steps that Back can lead to, if they still offer a choice. `folder` isn't one of them: once chosen, the folder is moved in Settings.
 */
const CAN_GO_BACK_TO: Partial<Record<SetupStep, (facts: SetupFacts) => boolean>> = {
  ai: () => true,
  model: APPLIES.model,
  notifications: () => true,
  account: APPLIES.account,
}

/** The step that setup shows now; null once there is nothing to ask. */
export function currentSetupStep(facts: SetupFacts, record: SetupRecord): SetupStep | null {
  // Without a workspace nothing else can be saved. This also holds if the workspace was lost long after setup.
  if (!facts.hasWorkspace) return 'folder'
  const { answered, backTo } = record
  if (backTo && CAN_GO_BACK_TO[backTo]?.(facts)) return backTo
  return SETUP_STEPS.find((step) => answered[step] === undefined && APPLIES[step](facts)) ?? null
}

/** The step that Back leads to: the nearest earlier one that the person answered. */
export function stepBefore(facts: SetupFacts, record: SetupRecord, step: SetupStep): SetupStep | null {
  if (!facts.hasWorkspace || record.finishedAt !== undefined) return null
  const earlier = SETUP_STEPS.slice(0, SETUP_STEPS.indexOf(step))
  return earlier.findLast((each) => record.answered[each] !== undefined && CAN_GO_BACK_TO[each]?.(facts)) ?? null
}
