/*
 * Puts the tabs for app, file and provider icons into one tabbed page, and draws the provider tab
 * itself. That tab goes through the options of the provider schema, so a provider added there
 * appears here without a change.
 */
import { AIProviderTypeSchema } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { TabbedPage } from '../../tabbed-page.tsx'
import { AppIconsTab } from './app-icons-tab.tsx'
import { FileIconsTab } from './file-icons-tab.tsx'
import { AIProviderIcon } from '../../../../common/providers/ai-provider-icon.tsx'
import { DebugState } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'

/** Every icon in the app, side by side. */
export const IconsScreen = () => <TabbedPage pageId="icons" tabs={TABS} />

/**
 * The class names double as React keys, so each size may be listed once.
 */
const SIZES = ['size-3.5', 'size-4', 'size-5', 'size-8'] as const

const ProviderIconsTab = () => (
  <>
    <Lead>Each model provider's mark, at the four sizes the app draws it.</Lead>
    <DebugState className="grid grid-cols-[repeat(auto-fill,minmax(140px,1fr))] gap-x-4 gap-y-6" id="providers-grid">
      {AIProviderTypeSchema.options.map((type) => (
        <figure className="grid gap-2" key={type}>
          <span className="flex items-end gap-2.5">
            {SIZES.map((size) => (
              <AIProviderIcon className={size} key={size} type={type} />
            ))}
          </span>
          <figcaption className="font-mono text-xs text-muted-foreground">{type}</figcaption>
        </figure>
      ))}
    </DebugState>
  </>
)

/**
 * The keys are the tab ids from iconsTabs. This stands below ProviderIconsTab because it reads
 * that constant as the module loads, whereas IconsScreen reads TABS only when it renders.
 */
const TABS = { apps: AppIconsTab, files: FileIconsTab, providers: ProviderIconsTab }
