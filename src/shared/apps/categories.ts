/** The directory's categories, in the order of every list. */
export const APP_CATEGORIES = [
  { id: 'mail', label: 'Mail and calendar' },
  { id: 'messages', label: 'Chat and meetings' },
  { id: 'documents', label: 'Documents and notes' },
  { id: 'files', label: 'Files' },
  { id: 'tasks', label: 'Tasks and projects' },
  { id: 'design', label: 'Design' },
  { id: 'customers', label: 'Customers and marketing' },
  { id: 'money', label: 'Money and shops' },
  { id: 'knowledge', label: 'News and knowledge' },
  { id: 'leisure', label: 'Leisure and travel' },
  { id: 'developers', label: 'Developer tools' },
] as const

/** A service in the directory, as windows show it. */
export type CatalogMark = {
  slug: string
  name: string
  /** The host of the service's own site. */
  domain: string
  /** A short description in one line. */
  tagline: string
  category: string
  icon?: string
  /** The web app for signed-in people, if it isn't the site itself. */
  home?: string
}
