import type { ReactNode } from 'react'
import { BarRow } from '../window/bar-row.tsx'

export type SetupPageProps = {
  hero?: ReactNode
  title: string
  /** One or two sentences under the title. */
  line: ReactNode
  children?: ReactNode
  /** The foot: the way back at its start, the way on at its end. */
  back?: ReactNode
  onward?: ReactNode
}

/** One page over the whole window, before there is a workspace to show: a column in the middle, with its foot below. */
export const SetupPage = ({ back, children, hero, line, onward, title }: SetupPageProps) => (
  <div className="flex h-full flex-col">
    <BarRow />
    <main className="flex min-h-0 w-full flex-1 flex-col items-center overflow-auto px-6 [container-type:size]">
      <div className="my-auto flex w-full max-w-[35rem] flex-col py-6">
        {hero && <div className="mb-5 self-center [@container(max-height:28rem)]:hidden">{hero}</div>}
        <h1 className="text-center text-xl font-semibold">{title}</h1>
        <p className="mx-auto mt-1.5 max-w-[29rem] text-center text-base text-balance text-soft-foreground">{line}</p>
        {children}
      </div>
    </main>
    <footer className="mx-auto flex w-full max-w-[38rem] flex-none items-center justify-between gap-4 px-6 pt-3 pb-6">
      <div>{back}</div>
      <div>{onward}</div>
    </footer>
  </div>
)
