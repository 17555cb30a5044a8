export { AssistantMessage } from './assistant-message.tsx'
export { Stage, StageContext, useStage } from './stage.ts'
export { useRevealedText } from './use-revealed-text.ts'
