/** A LibreOffice to run. */
export type OfficeInstall = {
  /** The program. */
  soffice: string
  /** The folder that each run's profile is copied from. */
  profileTemplate: string
  source: 'downloaded' | 'own'
  version: string
}

/** Why there is none, worded for the agent. */
export type NoOffice = { reason: string }
