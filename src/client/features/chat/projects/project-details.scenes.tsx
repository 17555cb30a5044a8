import { ORPCError, os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { ShownDisk } from '@tesselwick/shared/refusing-disk.ts'
import { useState } from 'react'
import { z } from 'zod'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const projects = '/home/sam/Tesselwick/Projects'
let project = { created: 0, folder: `${projects}/Spring`, id: 'spring', leftAt: [`${projects}/Early spring`], name: 'Spring' }
const answers: (() => void)[] = []

const saves = {
  /** Every name that was saved. Each is answered when the test says so. */
  names: [] as string[],
  answer: () => answers.shift()?.(),
  /** Somebody else has written these since the window read the project. */
  instructions: 'Write in verse.',
  isDiskRefusing: false,
  /** The screens that the details have opened. */
  opened: [] as string[],
  /** What a sync service has put beside the instructions. */
  aside: '',
  /** Tells the window that disks refuse, or that all take what is written. */
  tellDisks: (_disks: ShownDisk[]) => {},
}
export type Saves = typeof saves
Object.assign(window, { saves })

const live = (value: unknown) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
const ChangeSchema = z.object({
  id: z.string(),
  name: z.string().optional(),
  instructions: z.object({ now: z.string(), was: z.string() }).optional(),
})

serveInPage({
  auth: { live: { hasToken: live(true) } },
  preferences: { live: { get: live({}) } },
  dictation: {
    access: { status: os.handler(() => 'unsupported') },
    live: { hold: live(true), listen: live({ type: 'lost' }) },
    transcribe: os.input(z.object({ audio: z.instanceof(Blob), surface: z.string() })).handler(() => ({ ok: true, text: 'Be brief.' })),
  },
  files: {
    read: os.handler(() => ({ content: `---\ntags: [sea]\n---\n${saves.aside}\n`, saveable: true, version: 'aside' })),
    setAside: os.handler(() => (saves.aside ? [{ path: '/AGENTS (conflicted copy).md', version: 'aside', isMerged: false }] : [])),
  },
  workspace: {
    computer: {
      live: {
        refusingDisks: os.handler(async function* () {
          for (let disks: ShownDisk[] = []; ;) {
            yield disks
            disks = await new Promise((resolve) => (saves.tellDisks = resolve))
          }
        }),
      },
    },
    projects: {
      list: os.handler(() => [project]),
      update: os
        .errors({ STORAGE_ERROR: {} })
        .input(ChangeSchema)
        .handler(async ({ errors, input: { instructions, name = project.name } }) => {
          if (saves.isDiskRefusing) throw errors.STORAGE_ERROR({ message: 'Your disk can only be read.' })
          if (instructions) {
            const { instructions: held } = saves
            if (instructions.was !== held) throw new ORPCError('CONFLICT', { defined: true, data: { instructions: held } })
            saves.instructions = instructions.now
            return { ...project, instructions: instructions.now }
          }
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
const { useRefusedInstructions } = await import('./use-refused-instructions.ts')

const client = new QueryClient()
const opening = { openPage() {}, openPath() {}, openScreen: (href: string) => void saves.opened.push(href) }

function RefusedInstructions() {
  useRefusedInstructions()
  return null
}

export const Details = () => {
  const [isOpen, setIsOpen] = useState(true)
  return (
    <QueryClientProvider client={client}>
      <ThemeProvider>
        <TooltipProvider>
          <WindowContext value={opening}>
            <div className="h-screen bg-background">
              <button onClick={() => setIsOpen(true)} type="button">
                Open details
              </button>
            </div>
            <RefusedInstructions />
            <ProjectDetailsModal onClose={() => setIsOpen(false)} projectId={isOpen ? 'spring' : undefined} />
          </WindowContext>
        </TooltipProvider>
      </ThemeProvider>
    </QueryClientProvider>
  )
}
