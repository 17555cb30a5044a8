import arcee from '@lobehub/icons-static-svg/icons/arcee-color.svg?raw'
import aws from '@lobehub/icons-static-svg/icons/aws-color.svg?raw'
import bytedance from '@lobehub/icons-static-svg/icons/bytedance-color.svg?raw'
import claude from '@lobehub/icons-static-svg/icons/claude-color.svg?raw'
import cohere from '@lobehub/icons-static-svg/icons/cohere-color.svg?raw'
import deepseek from '@lobehub/icons-static-svg/icons/deepseek-color.svg?raw'
import gemini from '@lobehub/icons-static-svg/icons/gemini-color.svg?raw'
import hunyuan from '@lobehub/icons-static-svg/icons/hunyuan-color.svg?raw'
import ibm from '@lobehub/icons-static-svg/icons/ibm.svg?raw'
import kimi from '@lobehub/icons-static-svg/icons/kimi-color.svg?raw'
import kwaipilot from '@lobehub/icons-static-svg/icons/kwaipilot-color.svg?raw'
import meta from '@lobehub/icons-static-svg/icons/meta-color.svg?raw'
import minimax from '@lobehub/icons-static-svg/icons/minimax-color.svg?raw'
import mistral from '@lobehub/icons-static-svg/icons/mistral-color.svg?raw'
import nvidia from '@lobehub/icons-static-svg/icons/nvidia-color.svg?raw'
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import perplexity from '@lobehub/icons-static-svg/icons/perplexity-color.svg?raw'
import poolside from '@lobehub/icons-static-svg/icons/poolside-color.svg?raw'
import qwen from '@lobehub/icons-static-svg/icons/qwen-color.svg?raw'
import sakana from '@lobehub/icons-static-svg/icons/sakana-color.svg?raw'
import stepfun from '@lobehub/icons-static-svg/icons/stepfun-color.svg?raw'
import upstage from '@lobehub/icons-static-svg/icons/upstage-color.svg?raw'
import xai from '@lobehub/icons-static-svg/icons/xai.svg?raw'
import xiaomimimo from '@lobehub/icons-static-svg/icons/xiaomimimo.svg?raw'
import zhipu from '@lobehub/icons-static-svg/icons/zhipu-color.svg?raw'
import type { ShippedSvg } from '../../../kit/ui/vendor-mark.tsx'

/**
 * The logo of each maker, by its name in model catalogs. If a maker's models share a name, it is the logo of that name. The logos are long,
 * so only modules that load late may use them.
 */
export const MAKERS: Partial<Record<string, ShippedSvg>> = {
  amazon: aws,
  anthropic: claude,
  'arcee-ai': arcee,
  'bytedance-seed': bytedance,
  cohere,
  deepseek,
  'deepseek-ai': deepseek,
  google: gemini,
  'ibm-granite': ibm,
  kwaipilot,
  meta,
  'meta-llama': meta,
  minimax,
  mistralai: mistral,
  moonshotai: kimi,
  nvidia,
  openai,
  perplexity,
  poolside,
  qwen,
  sakana,
  stepfun,
  tencent: hunyuan,
  upstage,
  'x-ai': xai,
  xai,
  xiaomi: xiaomimimo,
  'z-ai': zhipu,
  'zai-org': zhipu,
}
