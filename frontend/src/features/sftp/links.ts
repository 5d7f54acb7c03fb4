import { toast } from '@/ui/notices'

import { nameOf } from './paths'

/** Says which file is edited by way of a link. */
export const tellOfLink = (link: string, target: string) =>
  toast.info(`${nameOf(link)} is a link. What you save goes to ${target}`)
