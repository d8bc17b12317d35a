import { OstrelLogo } from './logo.tsx';

/** Covers the window until it is known what to show. The page's markup paints the same before any script runs. */
export function SplashScreen({ status }: { status?: string }) {
  return (
    <div className="splash">
      <OstrelLogo size={56} />
      <p className="note" role="status">
        {status}
      </p>
    </div>
  );
}
