/** The directory's categories, in the order in which every listing has them. */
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

/** A service of the directory, as windows draw it. */
export type CatalogMark = {
  slug: string
  name: string
  /** The host of its own site. */
  domain: string
  /** One line on what it is. */
  tagline: string
  category: string
  icon?: string
  /** The signed-in web app, where it is not the site itself. */
  home?: string
}
