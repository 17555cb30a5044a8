/**
 * Lists the tabs of the icons page and the states within them, and finds a state's label by its
 * id. Each state names its tab by that tab's id.
 */
export const iconsTabs = [
  { id: 'apps', label: 'Apps' },
  { id: 'files', label: 'Files and folders' },
  { id: 'providers', label: 'Model providers' },
] as const

export const iconsStates = [
  { id: 'app-cards', label: 'App cards and tiles', tab: 'apps' },
  { id: 'app-heading', label: 'The heading of an app’s page', tab: 'apps' },
  { id: 'app-in-chat', label: 'Apps in a chat', tab: 'apps' },
  { id: 'app-menus', label: 'Apps in menus', tab: 'apps' },
  { id: 'app-buttons', label: 'Apps on buttons', tab: 'apps' },
  { id: 'app-search', label: 'Any app, on every ground', tab: 'apps' },
  { id: 'file-glyphs', label: 'File kinds', tab: 'files' },
  { id: 'everyday-files', label: 'Everyday files', tab: 'files' },
  { id: 'folder-glyphs', label: 'Folders of each system', tab: 'files' },
  { id: 'providers-grid', label: 'Model providers', tab: 'providers' },
] as const
type IconsStateId = (typeof iconsStates)[number]['id']

/**
 * The id type is derived from the list itself, so the search finds an entry for any id that
 * type-checks, and the "!" holds.
 */
export const iconsLabel = (id: IconsStateId): string => iconsStates.find((state) => state.id === id)!.label
