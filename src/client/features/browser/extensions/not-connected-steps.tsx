/*
 * Recognizes an extension that its desktop app has refused, and shows the numbered steps that lead
 * to a connection. The first step is a button that has the main process open the app. Returning
 * afterwards focuses the window, which makes useBrowserExtensions ask for a recheck.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { Children, type ReactNode } from 'react'
import type { ListedExtension } from '../../../../shared/browser/extensions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { act } from './act.ts'

/** Whether the extension's desktop app hasn't accepted this browser yet. */
export const isRefused = ({ connection }: Pick<ListedExtension, 'connection'>): boolean => connection === 'refused'

/** The steps that make the extension's desktop app accept this browser. */
export function NotConnectedSteps({ extension: { desktopApp, id } }: { extension: Pick<ListedExtension, 'desktopApp' | 'id'> }) {
  const app = desktopApp?.name ?? 'its app'
  // Each child becomes one numbered step. The second is a single template string because text
  // mixed with {APP_NAME} would split into several children and get several numbers.
  return (
    <Steps>
      <Button
        onClick={() => act(rpcClient.browserExtensions.openDesktopApp.call({ id }), `Couldn’t open ${app}`)}
        size="xs"
        type="button"
        variant="outline"
      >
        Open {app}
      </Button>
      {`Allow ${APP_NAME} there`}
      Come back here
    </Steps>
  )
}

/**
 * Children.map also gives the items their keys.
 */
const Steps = ({ children }: { children: ReactNode }) => (
  <ol className="grid gap-1.5">
    {Children.map(children, (step, index) => (
      <li className="flex min-h-6 items-center gap-2">
        <span
          aria-hidden
          className="grid size-4.5 flex-none place-items-center rounded-full bg-secondary text-2xs font-medium text-soft-foreground tabular-nums"
        >
          {index + 1}
        </span>
        {step}
      </li>
    ))}
  </ol>
)
