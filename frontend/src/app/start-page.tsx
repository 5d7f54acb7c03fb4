import { BrandMark } from '@/ui/brand-mark'

export const StartPage = () => (
  <div className="m-auto flex flex-col items-center gap-3 text-muted-foreground">
    <BrandMark className="size-12" />
    velith {VELITH_VERSION}
  </div>
)
