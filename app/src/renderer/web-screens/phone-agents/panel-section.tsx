import './panel-section.css';
import type { ReactNode } from 'react';

interface PanelSectionProps {
  /** A line above the title. */
  step?: string;
  title: string;
  text?: string;
  /** Buttons at the end of the title's line. */
  tools?: ReactNode;
  children?: ReactNode;
}

export const PanelSection = ({ step, title, text, tools, children }: PanelSectionProps) => (
  <section className="voice-part">
    <header>
      {step && <p className="ns-faint">{step}</p>}
      <h2>{title}</h2>
      {tools}
      {text && <p className="ns-faint">{text}</p>}
    </header>
    {children}
  </section>
);
