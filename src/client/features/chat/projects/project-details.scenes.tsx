import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { z } from 'zod'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

let project = { created: 0, folder: '/home/sam/Tesselwick/Projects/Spring', id: 'spring', name: 'Spring' }
const answers: (() => void)[] = []

/** Every name that was saved. Each is answered when the test says so. */
const saves = { names: [] as string[], answer: () => answers.shift()?.() }
export type Saves = typeof saves
Object.assign(window, { saves })

serveInPage({
  workspace: {
    projects: {
      list: os.handler(() => [project]),
      update: os.input(z.object({ id: z.string(), name: z.string() })).handler(async ({ input: { name } }) => {
        saves.names.push(name)
        await new Promise<void>((resolve) => answers.push(resolve))
        project = { ...project, name }
        return project
      }),
    },
  },
})
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { ThemeProvider } = await import('../../../common/base/theme-provider.tsx')
const { WindowContext } = await import('../../../common/tabs/context.ts')
const { ProjectDetailsModal } = await import('./project-details.tsx')

const client = new QueryClient()
const opening = { openPage() {}, openPath() {}, openScreen() {} }

export const Details = () => {
  const [isOpen, setIsOpen] = useState(true)
  return (
    <QueryClientProvider client={client}>
      <ThemeProvider>
        <TooltipProvider>
          <WindowContext value={opening}>
            <div className="h-screen bg-background" />
            <ProjectDetailsModal onClose={() => setIsOpen(false)} projectId={isOpen ? 'spring' : undefined} />
          </WindowContext>
        </TooltipProvider>
      </ThemeProvider>
    </QueryClientProvider>
  )
}
