export const ContactAvatar = ({ name }: { name: string }) => (
  <span className="aud-monogram" aria-hidden="true">
    {([...name][0] ?? '?').toUpperCase()}
  </span>
);
