/** What first-run setup is decided on. */
export type SetupFacts = {
  hasTesselwickAccount: boolean
  /** An AI other than the app's own can run a model. */
  hasOwnAI: boolean
  hasUsableAI: boolean
  notificationsAskable: boolean
  hasWorkspace: boolean
  /** The workspace's folder needs no choosing. */
  folderSettled: boolean
  hasChats: boolean
  /** The folder of a workspace that went missing. */
  lostFolder: string | null
  /** The workspace holds a chat that a test build made. */
  testedBefore: boolean
}

/** Setup is up while it names a step. */
export type SetupState<Step extends string = string> = {
  step: Step | null
  back: Step | null
  /** The step was added since the person finished setup. */
  isNewStepOnly: boolean
  facts: SetupFacts
}
