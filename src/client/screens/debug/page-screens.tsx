import type { ReactNode } from 'react'
import { whenDrawn } from '../../kit/ui/late.tsx'
import type { DebugPageAddress } from '../../common/screen-names/page-labels.ts'

/** The component of each page. None is loaded before it is needed. */
export const DEBUG_SCREENS: Readonly<Record<DebugPageAddress, (props: object) => ReactNode>> = {
  '/debug/transcript': whenDrawn(async () => (await import('./-transcript/transcript-screen.tsx')).TranscriptScreen),
  '/debug/components/tool-calls': whenDrawn(async () => (await import('./components/tool-calls/tool-calls-screen.tsx')).ToolCallsScreen),
  '/debug/question': whenDrawn(async () => (await import('./question/question-screen.tsx')).QuestionScreen),
  '/debug/components/chat-cards': whenDrawn(async () => (await import('./components/chat-cards/chat-cards-screen.tsx')).ChatCardsScreen),
  '/debug/app-states': whenDrawn(async () => (await import('./app-states/app-states-screen.tsx')).AppStatesScreen),
  '/debug/notices': whenDrawn(async () => (await import('./notices/notices-screen.tsx')).NoticesScreen),
  '/debug/components/controls': whenDrawn(async () => (await import('./components/controls/controls-screen.tsx')).ControlsScreen),
  '/debug/components/elevation': whenDrawn(async () => (await import('./components/elevation-screen.tsx')).ElevationScreen),
  '/debug/components/typography': whenDrawn(async () => (await import('./components/typography-screen.tsx')).TypographyScreen),
  '/debug/components/icons': whenDrawn(async () => (await import('./components/icons/icons-screen.tsx')).IconsScreen),
}
