import { LucideProvider } from 'lucide-react'
import type { ReactNode } from 'react'
import { ChromeInsetProvider } from '../kit/hooks/use-chrome-collision-padding.ts'
import { ICON_CONTEXT_VALUE } from '../kit/tools/icon-context.ts'
import { WithDeveloperStrip } from './developer-strip/with-developer-strip.tsx'
import { WindowZoomRoot } from './frame/window-zoom-root.tsx'
import { CHROME_INSET } from '../common/base/chrome-inset.ts'
import { WindowBorder } from './frame/window-border.tsx'
import { PageMenu } from './shell/page-menu.tsx'
import { WindowProviders } from './window-providers.tsx'

/** An app window while the workspace has no folder yet. It shows the first-run setup. */
export const SetupWindow = ({ children }: { children?: ReactNode }) => (
  <WindowProviders>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <WindowZoomRoot>
        <ChromeInsetProvider value={CHROME_INSET}>
          <WithDeveloperStrip>
            <div className="h-full bg-shell text-foreground">{children}</div>
          </WithDeveloperStrip>
          <PageMenu />
        </ChromeInsetProvider>
      </WindowZoomRoot>
    </LucideProvider>
    <WindowBorder />
  </WindowProviders>
)
