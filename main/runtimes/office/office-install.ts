export type OfficeInstall = {
  soffice: string
  /** The folder from which each run copies its profile. */
  profileTemplate: string
  source: 'downloaded' | 'own'
  version: string
}

/** Why there is no LibreOffice, in words for the agent. */
export type NoOffice = { reason: string }
